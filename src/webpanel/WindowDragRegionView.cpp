#include "WindowDragRegionView.h"

#include <QMouseEvent>
#include <QWindow>

void WindowDragRegionView::setRegions(std::vector<QRectF> drag, std::vector<QRectF> noDrag)
{
    m_dragRects = std::move(drag);
    m_noDragRects = std::move(noDrag);
    updateHitRegion();
}

QRegion WindowDragRegionView::hitRegion() const
{
    return regionOf(m_dragRects) - regionOf(m_noDragRects);
}

void WindowDragRegionView::updateHitRegion()
{
    const QRegion region = hitRegion();
    setMask(region);
    setVisible(!region.isEmpty()); // an empty mask would mean the whole view
}

// The pixels that lie in a rectangle: on its lower edges, not on its upper ones. Those outside the
// view count as well, for it may grow.
QRegion WindowDragRegionView::regionOf(const std::vector<QRectF>& rectangles)
{
    const auto pixel = [](double edge) {
        constexpr double largestWindow = 32767;
        return int(std::clamp(std::ceil(edge), 0.0, largestWindow));
    };
    QRegion region;
    for (const QRectF& rectangle : rectangles) {
        const QPoint from(pixel(rectangle.left()), pixel(rectangle.top()));
        const QPoint to(pixel(rectangle.right()), pixel(rectangle.bottom()));
        region += QRect(from, QSize(to.x() - from.x(), to.y() - from.y()));
    }
    return region;
}

void WindowDragRegionView::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton) return;
    onGrabbed();
    QWindow* handle = window()->windowHandle();
    const QPoint grabbedAt = mapTo(window(), event->position().toPoint());

    // The window manager can't move a window that it doesn't manage.
    const bool isManaged = !(window()->windowFlags() & Qt::BypassWindowManagerHint);
    if (!isManaged || !handle->startSystemMove()) m_grabbedAt = grabbedAt;
}

void WindowDragRegionView::mouseMoveEvent(QMouseEvent* event)
{
    if (m_grabbedAt)
        window()->windowHandle()->setPosition(event->globalPosition().toPoint() - *m_grabbedAt);
}
