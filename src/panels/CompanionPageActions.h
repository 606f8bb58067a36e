#pragma once

#include "CompanionPageState.h"
#include "webpanel/WebPanelPage.h"

// What the companion panel's page can ask for, beside what concerns the panel itself.
class CompanionPageActions {
public:
    CompanionPageActions(WebPanelPage& page, const CompanionPanelServices& services,
        std::function<void()> hidePanel);

private:
    void answerSessionActions();
    void answerSessionSettings();
    void answerSettings();
    void answerInstructions();
    void answerAccountActions();
    void requestPermission(const QString& kind);
    void instruct(const QString& text, std::optional<QUuid> projectID = {});
    void clearSessionInstructions();
    void signIn();
    void recordClick(const char* action);
    // The page sees what its action has changed, also where that isn't published.
    void on(const QString& type, WebPanelPage::Handler handler);
    void on(const QString& type, std::function<void()> handler);

    WebPanelPage& m_page;
    const CompanionPanelServices m_services;
    const std::function<void()> m_hidePanel;
    CompanionManager& m_companion;
    BetaAccessManager& m_account;
    Observation m_signInEnd;
};
