#pragma once

#include "WebPanelHost.h"

// The window of a web panel: without a frame, above other windows and on every desktop. The page
// draws the panel itself, in a transparent rim that leaves room for its shadow.
class WebPanelWindow : public QWidget {
public:
    // Loads the surface's page at once.
    WebPanelWindow(WebPanelEngine& engine, const QString& surface,
        WebPanelActionHandler& actionHandler,
        std::unique_ptr<WindowDragRegionView> dragOverlay =
            std::make_unique<WindowDragRegionView>());

    WebPanelHost& host() { return m_host; }

    // The panel as the user sees it, without the rim.
    QRect panelGeometry() const;
    void setPanelGeometry(const QRect& panel);

private:
    void showEvent(QShowEvent*) override { m_isSettled = false; }
    void paintEvent(QPaintEvent*) override;
    void moveEvent(QMoveEvent*) override { m_host.refreshHover(); }
    void resizeEvent(QResizeEvent*) override;
    void setHasRim(bool hasRim);
    QMargins rim() const;

    WebPanelHost m_host;
    bool m_hasRim = true;
    bool m_isSettled = false;
    Observation m_compositorObservation;
};
