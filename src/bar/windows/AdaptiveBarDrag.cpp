#include "AdaptiveBarDrag.h"

#include <cmath>
#include <utility>

void AdaptiveBarDrag::press(QPoint position, int threshold)
{
    if (m_state != State::Idle) return;
    m_state = State::Pressed;
    m_pressedAt = position;
    m_threshold = threshold;
}

void AdaptiveBarDrag::move(QPoint position)
{
    const QPoint offset = position - m_pressedAt;
    if (m_state == State::Pressed && std::hypot(offset.x(), offset.y()) >= m_threshold) {
        m_state = State::Moving;
        m_steps.begin();
    }
    if (m_state == State::Moving) m_steps.move(offset);
}

bool AdaptiveBarDrag::release()
{
    const bool isClick = m_state == State::Pressed;
    cancel();
    return isClick;
}

void AdaptiveBarDrag::cancel()
{
    if (std::exchange(m_state, State::Idle) == State::Moving) m_steps.end();
}
