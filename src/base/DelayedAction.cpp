#include "DelayedAction.h"

void DelayedAction::schedule(std::chrono::milliseconds delay)
{
    m_due = m_clock.now().addDuration(delay);
    // A sleeper that wakes too early looks at the time and sleeps on.
    if (m_sleeper.isRunning() && m_wakesAt <= *m_due) return;
    m_wakesAt = *m_due;
    m_sleeper.start([this](std::stop_token stop) { return run(stop); });
}

void DelayedAction::scheduleNoLaterThan(std::chrono::milliseconds delay)
{
    if (!m_due || *m_due > m_clock.now().addDuration(delay)) schedule(delay);
}

void DelayedAction::cancel()
{
    m_due = std::nullopt;
    m_sleeper.cancel();
}

Task<> DelayedAction::run(std::stop_token stop)
{
    while (m_due && m_clock.now() < *m_due) {
        m_wakesAt = *m_due;
        co_await m_clock.sleep(std::chrono::milliseconds(m_clock.now().msecsTo(*m_due)), stop);
    }
    if (!m_due) co_return;
    m_due = std::nullopt;
    m_sleeper.cancel(); // so that the action may schedule the next one, or destroy this object
    const auto action = m_action;
    action();
}
