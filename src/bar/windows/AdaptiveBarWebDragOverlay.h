#pragma once

#include "AdaptiveBarDrag.h"
#include "webpanel/WindowDragRegionView.h"

// Moves the whole bar by the upper edge of its card, or by all that is no control on the strip. The
// folded bar can be held anywhere, and a click opens it.
class AdaptiveBarWebDragOverlay : public WindowDragRegionView {
public:
    enum class Handle { UpperEdge, DeclaredRegions, Everything };

    AdaptiveBarWebDragOverlay(AdaptiveBarDrag& drag, Handle handle) : m_drag(drag), m_handle(handle)
    {
    }
    std::function<void()> onClick; // where everything is a handle

    void setHandle(Handle handle);

private:
    QRegion hitRegion() const override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void hideEvent(QHideEvent*) override;

    AdaptiveBarDrag& m_drag;
    Handle m_handle;
};
