#include "AdaptiveBarWebDragOverlay.h"

#include "platform/WindowHints.h"
#include "webpanel/WebPanelWindow.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QScreen>

void AdaptiveBarWebDragOverlay::setHandle(Handle handle)
{
    if (std::exchange(m_handle, handle) != handle) updateHitRegion();
}

QRegion AdaptiveBarWebDragOverlay::hitRegion() const
{
    if (m_handle == Handle::DeclaredRegions) return WindowDragRegionView::hitRegion();
    const auto* panelWindow = dynamic_cast<const WebPanelWindow*>(window());
    if (!panelWindow) return {};
    QRect panel = panelWindow->panelGeometry().translated(-panelWindow->pos());
    if (m_handle == Handle::Everything) return panel;
    const int edge = m_handle == Handle::SmallBar ? 48 : 24;
    panel.setHeight(std::min(panel.height(), edge));
    return QRegion(panel) - regionOf(noDragRects());
}

bool AdaptiveBarWebDragOverlay::takesClicks() const
{
    return m_handle == Handle::SmallBar || m_handle == Handle::Everything;
}

QPoint AdaptiveBarWebDragOverlay::pixelOf(const QMouseEvent& event) const
{
    const QPointF place = event.globalPosition();
    const QPoint within(int(std::floor(place.x())), int(std::floor(place.y())));
    const QScreen* below = QGuiApplication::screenAt(within);
    return pixelsOf(place, below ? *below : *screen());
}

void AdaptiveBarWebDragOverlay::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton) return;
    m_drag.press(pixelOf(*event), takesClicks() ? int(4 * devicePixelRatio()) : 1);
}

void AdaptiveBarWebDragOverlay::mouseMoveEvent(QMouseEvent* event)
{
    const bool wasMoving = m_drag.isMoving();
    m_drag.move(pixelOf(*event));
    // The window has no focus, and wouldn't get Escape otherwise.
    if (!wasMoving && m_drag.isMoving()) grabKeyboard();
}

void AdaptiveBarWebDragOverlay::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton) return;
    releaseKeyboard();
    if (m_drag.release() && takesClicks()) onClick(event->position().toPoint());
}

void AdaptiveBarWebDragOverlay::keyPressEvent(QKeyEvent* event)
{
    if (event->key() != Qt::Key_Escape) return;
    releaseKeyboard();
    m_drag.cancel();
}

void AdaptiveBarWebDragOverlay::hideEvent(QHideEvent*)
{
    releaseKeyboard();
    m_drag.cancel();
}
