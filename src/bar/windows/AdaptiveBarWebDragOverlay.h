#pragma once

#include "AdaptiveBarDrag.h"
#include "webpanel/WindowDragRegionView.h"

// Moves the whole bar by the upper edge of its card, or by all that is no control on the strip. The
// small bar can be held by its words, too, and the folded one anywhere. Clicks there go through.
class AdaptiveBarWebDragOverlay : public WindowDragRegionView {
public:
    enum class Handle { UpperEdge, SmallBar, DeclaredRegions, Everything };

    AdaptiveBarWebDragOverlay(AdaptiveBarDrag& drag, Handle handle) : m_drag(drag), m_handle(handle)
    {
    }
    // On the small bar or the folded one
    std::function<void(QPoint place)> onClick = [](QPoint) { };

    void setHandle(Handle handle);

private:
    QRegion hitRegion() const override;
    bool takesClicks() const;
    QPoint pixelOf(const QMouseEvent& event) const;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void hideEvent(QHideEvent*) override;

    AdaptiveBarDrag& m_drag;
    Handle m_handle;
};
