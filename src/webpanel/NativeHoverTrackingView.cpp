#include "NativeHoverTrackingView.h"

#include <QChildEvent>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QStyle>
#include <QToolTip>

// Whoever drags something doesn't look for buttons, and it may be the panel itself that moves.
static bool isDragging() { return QGuiApplication::mouseButtons() != Qt::NoButton; }

NativeHoverTrackingView::NativeHoverTrackingView()
{
    m_webView.setParent(this);
    m_webView.installEventFilter(this);
}

void NativeHoverTrackingView::clearHover()
{
    if (!m_isMouseInside) return;
    m_isMouseInside = false;
    m_webView.page()->runJavaScript(nativeHoverScript(std::nullopt));
    if (onHoverChanged) onHoverChanged(false);
}

void NativeHoverTrackingView::refreshHover()
{
    if (isDragging()) return;
    if (m_pointer || underMouse()) m_pointer = mapFromGlobal(QPointF(QCursor::pos()));
    replayPointer();
}

void NativeHoverTrackingView::replayPointer()
{
    if (!m_pointer || !m_webView.isVisible() || !rect().contains(m_pointer->toPoint()))
        return clearHover();
    const bool hasEntered = !std::exchange(m_isMouseInside, true);
    m_webView.page()->runJavaScript(nativeHoverScript(*m_pointer / m_webView.zoomFactor()));
    if (hasEntered && onHoverChanged) onHoverChanged(true);
}

void NativeHoverTrackingView::follow(QWidget& cover)
{
    cover.setMouseTracking(true);
    cover.installEventFilter(this);
}

void NativeHoverTrackingView::stopTracking()
{
    clearHover();
    onHoverChanged = nullptr;
    m_isTracking = false;
}

bool NativeHoverTrackingView::eventFilter(QObject* watched, QEvent* event)
{
    // The web view gets its pointer events in a child, which it may replace.
    if (event->type() == QEvent::ChildAdded)
        static_cast<QChildEvent*>(event)->child()->installEventFilter(this);
    // The page names what is below the pointer a moment after Qt has looked for it.
    if (event->type() == QEvent::ToolTipChange && m_isMouseInside && !isDragging()
        && style()->styleHint(QStyle::SH_ToolTip_WakeUpDelay) == 0)
        QToolTip::showText(QCursor::pos(), m_webView.toolTip(), &m_webView);
    const bool isPointer = event->type() == QEvent::MouseMove || event->type() == QEvent::Enter;
    if (isPointer && watched != &m_webView && m_isTracking && !isDragging()) {
        m_pointer = static_cast<QSinglePointEvent*>(event)->position();
        replayPointer();
    }
    return QWidget::eventFilter(watched, event);
}

void NativeHoverTrackingView::leaveEvent(QEvent*)
{
    m_pointer.reset();
    clearHover();
}

void NativeHoverTrackingView::resizeEvent(QResizeEvent*)
{
    m_webView.resize(size());
    refreshHover();
}

QString nativeHoverScript(std::optional<QPointF> point)
{
    const auto number = [](double value) { return QString::number(value, 'f', 3); };
    const QPointF at = point.value_or(QPointF());
    return "window.__quillfernNativeHover && window.__quillfernNativeHover("
        + QStringList{point ? "true" : "false", number(at.x()), number(at.y())}.join(", ") + ");";
}
