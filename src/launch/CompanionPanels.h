#pragma once

#include "panels/ChallengePanelManager.h"
#include "panels/HistoryPanelManager.h"
#include "panels/MenuBarPanelManager.h"
#include "panels/OnboardingPanelManager.h"
#include "panels/StartProjectPanelManager.h"
#include "platform/SingleInstance.h"

#include <QShortcut>

// All panels, and which of them answers what the user asks of the program from outside.
class CompanionPanels {
public:
    CompanionPanels(const CompanionPanelServices& services, std::function<void()> quitAndReopen);

    // Shows onboarding to those who have to go on with it. The others find the tray icon.
    void showAtLaunch();
    // A further start of the program, or a link.
    void handle(const LaunchRequest& request);
    // For the end of the program
    void close();

private:
    void showLaunchSurface();
    void showOnboarding(OnboardingStep step);

    const PanelServices m_services;
    MenuBarPanelManager m_menuBar;
    OnboardingPanelManager m_onboarding;
    StartProjectPanelManager m_startProject;
    HistoryPanelManager m_history;
    ChallengePanelManager m_challenges;
    QWidget m_shortcutOwner; // a shortcut works only while its widget is shown
    QShortcut m_settingsShortcut{QKeySequence("Ctrl+,"), &m_shortcutOwner};
};
