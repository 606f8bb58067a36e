#pragma once

#include "BorrowedKeyboard.h"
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

    // For windows that people use while they write elsewhere: clicks don't take the keyboard, only
    // the page's text fields do, and it goes back when they are left. Before the first show.
    BorrowedKeyboard& leaveKeyboardToOthers();

    WebPanelHost& host() { return m_host; }

    // The panel as the user sees it, without the rim.
    QRect panelGeometry() const;
    void setPanelGeometry(const QRect& panel);

    // Below a window that belongs with it, where a panel may lie above both.
    void showBelow(const QWidget& other);

    // From 0 to 1. A window that can't be seen takes no clicks.
    void setOpacity(double opacity);

private:
    void showEvent(QShowEvent*) override;
    void paintEvent(QPaintEvent*) override;
    void changeEvent(QEvent* event) override;
    bool focusNextPrevChild(bool isForwards) override;
    void moveEvent(QMoveEvent*) override { m_host.refreshHover(); }
    void resizeEvent(QResizeEvent*) override;
    void setHasRim(bool hasRim);
    void updateClickArea();
    QMargins rim() const;

    WebPanelHost m_host;
    bool m_hasRim = true;
    QPoint m_place; // where it was put last
    bool m_isSettled = false;
    const QWidget* m_above = nullptr;
    std::optional<BorrowedKeyboard> m_borrowedKeyboard;
    Observation m_compositorObservation;
};
