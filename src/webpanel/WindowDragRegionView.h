#pragma once

#include <QWidget>

// Lies over a page and moves the window by the places that the page has declared for it. All else
// is a hole, through which the page gets its clicks.
class WindowDragRegionView : public QWidget {
public:
    WindowDragRegionView() { hide(); }

    // In the page's coordinates. `noDrag` are holes in `drag`, such as buttons.
    void setRegions(std::vector<QRectF> drag, std::vector<QRectF> noDrag);
    const std::vector<QRectF>& dragRects() const { return m_dragRects; }
    const std::vector<QRectF>& noDragRects() const { return m_noDragRects; }

    // Called when the user takes hold of the window, which may then move.
    std::function<void()> onGrabbed = [] { };

    // To be called when hitRegion() changes by something else than regions and size.
    void updateHitRegion();

protected:
    // Where the view takes clicks.
    virtual QRegion hitRegion() const;
    static QRegion regionOf(const std::vector<QRectF>& rectangles);

    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent*) override { m_grabbedAt.reset(); }

private:
    std::vector<QRectF> m_dragRects;
    std::vector<QRectF> m_noDragRects;
    std::optional<QPoint> m_grabbedAt; // in the window, while this view moves it itself
};
