#pragma once

#include "BorrowedKeyboard.h"
#include "PanelWindow.h"
#include "WebPanelHost.h"

// The window of a web panel, which its page draws.
class WebPanelWindow : public PanelWindow {
public:
    // Loads the surface's page at once.
    WebPanelWindow(WebPanelEngine& engine, const QString& surface,
        WebPanelActionHandler& actionHandler,
        std::unique_ptr<WindowDragRegionView> dragOverlay =
            std::make_unique<WindowDragRegionView>());

    // For windows that people use while they write elsewhere: clicks don't take the keyboard, only
    // the page's text fields do, until Escape or a click into another window. No window manager
    // manages such a window. Before the first show.
    BorrowedKeyboard& leaveKeyboardToOthers();
    // For such a window: whoever was typing there has done so.
    void leaveKeyboard();

    WebPanelHost& host() { return m_host; }

private:
    void paintEvent(QPaintEvent*) override;
    void changeEvent(QEvent* event) override;
    bool focusNextPrevChild(bool isForwards) override;
    void moveEvent(QMoveEvent*) override { m_host.refreshHover(); }
    void resizeEvent(QResizeEvent*) override;

    WebPanelHost m_host;
    std::optional<BorrowedKeyboard> m_borrowedKeyboard;
    Observation m_compositorObservation;
};
