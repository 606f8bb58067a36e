#include "StillPointer.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QStyleHints>
#include <QWindow>

namespace {

bool isNear(QPointF place, QPointF other)
{
    return QLineF(place, other).length() < StillPointer::reach;
}

// Of all windows together, for the first click may close its own and uncover another.
struct FirstClick {
    QPointer<QWidget> target;
    QPointF place;
    quint64 timestamp = 0;
} firstClick;

}

std::chrono::milliseconds StillPointer::doubleClickTime()
{
    return std::chrono::milliseconds(QGuiApplication::styleHints()->mouseDoubleClickInterval());
}

StillPointer::StillPointer(QWidget& window) : m_window(window) { window.installEventFilter(this); }

bool StillPointer::eventFilter(QObject* watched, QEvent* event)
{
    const QEvent::Type type = event->type();
    if (watched == &m_window) {
        // Its handle gets each click before any of its widgets does.
        if (type == QEvent::Show) m_window.windowHandle()->installEventFilter(this);
        if (type == QEvent::Hide) m_area = {};
        const bool isPlaced =
            (type == QEvent::Move || type == QEvent::Resize) && m_window.isVisible();
        // What the program hasn't moved itself is being dragged, and catches up with the pointer.
        // Some window managers tell of that only when the button is up again.
        if (isPlaced && event->spontaneous())
            m_area = m_window.geometry();
        else if (isPlaced || type == QEvent::Show)
            followWindow(m_window.geometry());
        return false;
    }
    const bool hasMoved = type == QEvent::MouseMove || type == QEvent::Leave;
    if (hasMoved && !m_isNewUntil.hasExpired() && !isNear(QCursor::pos(), m_place))
        m_isNewUntil = {};

    if (type != QEvent::MouseButtonPress && type != QEvent::MouseButtonDblClick
        && type != QEvent::MouseButtonRelease)
        return false;
    const auto& click = static_cast<const QMouseEvent&>(*event);
    if (click.button() != Qt::LeftButton) return false;
    if (type == QEvent::MouseButtonPress) m_hasRefusedPress = refuses(click);
    return m_hasRefusedPress;
}

void StillPointer::followWindow(const QRect& area)
{
    const QPoint pointer = QCursor::pos();
    if (std::exchange(m_area, area).contains(pointer) || !area.contains(pointer)) return;
    m_place = pointer;
    m_isNewUntil.setRemainingTime(doubleClickTime(), Qt::PreciseTimer);
}

bool StillPointer::refuses(const QMouseEvent& press)
{
    const QPointF place = press.globalPosition();
    if (!m_isNewUntil.hasExpired() && isNear(place, m_place)) return true;

    QWidget* child = m_window.childAt(press.position().toPoint());
    QWidget* target = child ? child : &m_window;
    const bool isSoon =
        press.timestamp() - firstClick.timestamp < quint64(doubleClickTime().count());
    if (isSoon && isNear(place, firstClick.place)) return target != firstClick.target;
    firstClick = {target, place, press.timestamp()};
    return false;
}
