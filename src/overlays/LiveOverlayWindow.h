#pragma once

#include "live/session/LiveSessionState.h"
#include "webpanel/WebPanelPage.h"
#include "webpanel/WebPanelWindow.h"

// A small panel at the right edge of the shared screen, as high as its page asks for. Clicks on it
// leave the keyboard where it is.
class LiveOverlayWindow {
public:
    enum class Corner { Top, Bottom };
    static constexpr int width = 340; // as in the pages

    LiveOverlayWindow(
        WebPanelEngine& engine, const QString& surface, WebPanelPage& page, Corner corner);

    void setVisible(bool isVisible);
    void setScreen(const std::optional<SharedScreen>& screen);

private:
    void place();

    const Corner m_corner;
    int m_height = 48;
    QString m_screenName;
    WebPanelWindow m_window;
};
