#pragma once

#include "WebUISchemeHandler.h"
#include "WindowPlaces.h"
#include "platform/Compositor.h"
#include "platform/UnmanagedWindows.h"

#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineUrlRequestInterceptor>

#include <functional>

// What all panels share: where their pages come from, what the pages may reach and how they talk
// to the program. It outlives every panel.
class WebPanelEngine {
public:
    // To be called once, before the application object is built.
    static void prepare();

    // `openInBrowser` gets the web links that the user clicks.
    WebPanelEngine(const QString& webRoot, std::function<void(const QUrl&)> openInBrowser);

    QWebEngineProfile& profile() { return m_profile; }
    LongTexts& longTexts() { return m_schemeHandler.longTexts(); }
    const Compositor& compositor() const { return m_compositor; }
    WindowPlaces& places() { return m_places; }
    // Whether nothing is to glide or to move by itself. The pages go by the same.
    static bool isMotionReduced();
    void openLink(const QUrl& url) const;

private:
    std::function<void(const QUrl&)> m_openInBrowser;
    Compositor m_compositor;
    UnmanagedWindows m_unmanagedWindows;
    WindowPlaces m_places;
    WebUISchemeHandler m_schemeHandler;
    std::unique_ptr<QWebEngineUrlRequestInterceptor> m_interceptor;
    QWebEngineProfile m_profile; // off the record
};

// The page's side of the bridge.
QWebEngineScript bridgeScript();

// Whether a page at this address is one of ours, and may talk to the program.
bool isPanelAddress(const QUrl& url);
