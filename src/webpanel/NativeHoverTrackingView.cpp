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
    // The pointer may have been here before the page.
    connect(&m_webView, &QWebEngineView::loadFinished, this, [this] { refreshHover(); });
}

void NativeHoverTrackingView::clearHover()
{
    if (!m_isMouseInside) return;
    m_isMouseInside = false;
    // Not that the pointer has gone: it may be the window that has, and only for a moment.
    m_webView.page()->runJavaScript(nativeHoverScript(std::nullopt)
        + "window.__quillfernPointerAt?.(" + placeForPage(mapFromGlobal(QCursor::pos())) + ");");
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
    m_webView.page()->runJavaScript(nativeHoverScript(*m_pointer / m_webView.zoomFactor())
        + "window.__quillfernPointerAt?.(" + placeForPage(*m_pointer) + ");");
    if (hasEntered && onHoverChanged) onHoverChanged(true);
}

QString NativeHoverTrackingView::placeForPage(QPointF place) const
{
    const QPointF inPage = place / m_webView.zoomFactor();
    const QPointF onScreen = mapToGlobal(place);
    return QString("{x: %1, y: %2, screenX: %3, screenY: %4}")
        .arg(inPage.x())
        .arg(inPage.y())
        .arg(onScreen.x())
        .arg(onScreen.y());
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
    // Two fingers on a touchpad would magnify the page within its window.
    if (event->type() == QEvent::NativeGesture) return true;
    // The page names what is below the pointer a moment after Qt has looked for it.
    if (event->type() == QEvent::ToolTipChange && m_isMouseInside && !isDragging()
        && style()->styleHint(QStyle::SH_ToolTip_WakeUpDelay) == 0)
        QToolTip::showText(QCursor::pos(), m_webView.toolTip(), &m_webView);
    const bool isPointer = event->type() == QEvent::MouseMove || event->type() == QEvent::Enter
        || event->type() == QEvent::TabletMove;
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
