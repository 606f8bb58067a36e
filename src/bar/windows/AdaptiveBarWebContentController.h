#pragma once

#include "bar/control/AdaptiveBarManager.h"
#include "bar/control/AdaptiveBarMeasurements.h"
#include "webpanel/WebPanelEngine.h"
#include "webpanel/WebPanelPage.h"

// The page of the card and of the small bar.
class AdaptiveBarWebContentController {
public:
    // `resize` is told the size that the page wants, and answers the one that it is to draw.
    AdaptiveBarWebContentController(AdaptiveBarManager& manager, const WebPanelEngine& engine,
        const AdaptiveBarTextHeight& textHeight, const QuillfernAppearanceSettings& appearance,
        Clock& clock, std::function<QSize(QSize)> resize);

    WebPanelPage& page() { return m_page; }

private:
    void hideGreatChange();
    void answerSurfaceActions();
    void answerPromptActions();
    void answerSessionActions();
    // The page sees at once what its action has changed.
    void on(const QString& type, WebPanelPage::Handler handler);
    void on(const QString& type, void (AdaptiveBarManager::*operation)());
    void on(const QString& type, void (*rule)(AdaptiveBarState&));

    AdaptiveBarManager& m_manager;
    WebPanelPage m_page;
    Json m_lastLook; // of the page: its mode, and what covers it
};
