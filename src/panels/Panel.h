#pragma once

#include "KeptSize.h"
#include "webpanel/WebPanelWindow.h"

// The window of a panel. It is built with its page when it is first shown.
class Panel {
public:
    // `page` outlives the panel.
    Panel(WebPanelEngine& engine, QString surface, WebPanelActionHandler& page);

    // Brings the panel forward with the keyboard, as near to that place as the bar lets it.
    void show(const QRect& geometry);
    // The same for one that belongs just there. The bar makes room.
    void showExactlyAt(const QRect& geometry);
    // The page stays as it is.
    void hide();
    // Forgets the page, which may ask for it itself: the next time another one is loaded.
    void close();

    bool isVisible() const { return m_window && m_window->isVisible(); }
    // As the user sees it, without the rim for its shadow. Empty before the first show.
    QRect geometry() const { return m_window ? m_window->panelGeometry() : QRect(); }
    void setGeometry(const QRect& geometry);

    // Null before the first show. For what only one of the panels does.
    WebPanelWindow* window() const { return m_window.get(); }

private:
    WebPanelEngine& m_engine;
    const QString m_surface;
    WebPanelActionHandler& m_page;
    std::unique_ptr<WebPanelWindow> m_window;
    std::optional<KeptSize> m_size; // of that window
};
