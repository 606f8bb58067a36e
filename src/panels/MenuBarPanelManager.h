#pragma once

#include "CompanionPageActions.h"
#include "OnboardingStep.h"
#include "Panel.h"
#include "platform/ClicksElsewhere.h"
#include "platform/TrayIcon.h"
#include "webpanel/PageRequests.h"

// The tray icon, and the companion panel that it opens. Somebody who isn't ready to work is led to
// onboarding instead.
class MenuBarPanelManager {
public:
    // What leads elsewhere
    struct Ways {
        std::function<void(OnboardingStep)> showOnboarding;
        std::function<void(HistoryPanelTab)> showHistory;
        std::function<void()> showChallenges;
    };
    MenuBarPanelManager(const CompanionPanelServices& services, Ways ways);

    void showPanel();
    void hidePanel();

private:
    void observeNotifications();
    void answerPanelActions();
    void togglePanel();
    // Tells whether the panel is shown.
    bool showPanelIfReady();
    bool isReady();
    void openHomePage();
    void openSettingsPage();
    void hideAfterClickElsewhere();
    void placeAgain();
    QRect place() const;

    const CompanionPanelServices m_services;
    const Ways m_ways;
    CompanionPanelPage m_selectedPage = CompanionPanelPage::Home;
    ContentHeight m_contentHeight{380};
    WebPanelPage m_page;
    Panel m_panel;
    const CompanionPageActions m_actions;
    TrayIcon m_tray;
    bool m_isMovedByUser = false;
    std::optional<ClicksElsewhere> m_clicksElsewhere; // while the panel is shown
    DelayedAction m_doubleClick; // while the next click would belong to it
    DelayedAction m_clickCheck;
    QObject m_context; // of connections to the notifications
};

// The place of the companion panel: at the tray icon, else in the screen's upper right corner.
QRect companionPanelFrame(const std::optional<QRect>& icon, const QRect& screen, int contentHeight);
// The height that it can have on the screen.
double companionPanelHeight(double contentHeight, const QRect& screen);
