#pragma once

#include "CompanionPageState.h"
#include "webpanel/WebPanelPage.h"

// What the companion panel's page can ask for, beside what concerns the panel itself.
class CompanionPageActions {
public:
    struct Services {
        CompanionPageSources sources;
        LiveSessionManager::MakeClient makeClient; // for the report on what the model is told
        std::function<void()> checkForUpdates;
        std::function<void()> quit;
        std::function<void()> hidePanel;
    };
    CompanionPageActions(WebPanelPage& page, Services services);

private:
    void answerSessionActions();
    void answerSessionSettings();
    void answerSettings();
    void answerInstructions();
    void answerAccountActions();
    void requestPermission(const QString& kind);
    void instruct(const QString& text);
    void clearSessionInstructions();
    void signIn();
    void recordClick(const char* action);
    // The page sees what its action has changed, also where that isn't published.
    void on(const QString& type, WebPanelPage::Handler handler);
    void on(const QString& type, std::function<void()> handler);

    WebPanelPage& m_page;
    const Services m_services;
    CompanionManager& m_companion;
    BetaAccessManager& m_account;
    Observation m_signInEnd;
};
