#include "CompanionPanels.h"

#include "panels/LaunchSurface.h"

CompanionPanels::CompanionPanels(
    const CompanionPanelServices& services, std::function<void()> quitAndReopen)
    : m_services(services)
    , m_menuBar(services,
          {.showOnboarding = [this](OnboardingStep step) { showOnboarding(step); },
              .showHistory = [this](HistoryPanelTab tab) { m_history.show(tab); },
              .showChallenges = [this] { m_challenges.show(); }})
    , m_onboarding(m_services,
          {.onCompleted = [this] { m_menuBar.showPanel(); },
              .quit = services.quit,
              .quitAndReopen = std::move(quitAndReopen)})
    , m_startProject(m_services)
    , m_history(m_services)
    , m_challenges(m_services)
{
    Notifications& notifications = m_services.notifications;
    QObject::connect(&notifications, &Notifications::quillfernShowStartProjectPanel,
        &m_shortcutOwner, [this] { m_startProject.show(); });
    QObject::connect(&notifications, &Notifications::quillfernShowHistoryPanel, &m_shortcutOwner,
        [this](HistoryPanelTab tab) { m_history.show(tab); });

    m_shortcutOwner.setAttribute(Qt::WA_DontShowOnScreen);
    m_shortcutOwner.show();
    m_settingsShortcut.setContext(Qt::ApplicationShortcut);
    QObject::connect(&m_settingsShortcut, &QShortcut::activated, &m_services.notifications,
        &Notifications::quillfernShowSettingsPanel);
}

void CompanionPanels::showAtLaunch()
{
    if (const auto step = launchSurfaceDecision(m_services)) showOnboarding(*step);
}

void CompanionPanels::showLaunchSurface()
{
    const auto step = launchSurfaceDecision(m_services);
    if (!step) return m_menuBar.showPanel();
    showOnboarding(*step);
}

void CompanionPanels::showOnboarding(OnboardingStep step)
{
    m_menuBar.hidePanel();
    // Whoever is in the middle of it goes on there.
    m_onboarding.show(m_onboarding.isVisible() ? std::nullopt : std::optional(step));
}

void CompanionPanels::close()
{
    m_menuBar.hidePanel();
    m_onboarding.close();
}

void CompanionPanels::handle(const LaunchRequest& request)
{
    GuidedProjects& guides = m_services.companion.guidedProjects();
    if (request && SupabaseGoogleOAuthClient::isAuthCallbackURL(*request)) {
        m_services.account.googleOAuthClient().handleCallback(*request);
        return showLaunchSurface();
    }
    if (request && isChallengeURL(*request)) {
        // Who still has to sign in or to allow something does that first, and then opens the link
        // again.
        const auto step = launchSurfaceDecision(m_services);
        if (step && step != OnboardingStep::FirstSession) return showOnboarding(*step);
        return guides.startChallengeFromURL(*request);
    }
    if (request) guides.importSessionInstructionTemplate(*request);
    showLaunchSurface();
}
