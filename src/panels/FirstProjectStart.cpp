#include "FirstProjectStart.h"

#include "app/WebUILocale.h"
#include "base/Localized.h"

bool isBusy(const GeminiLiveSessionStatus& status)
{
    switch (status.kind) {
    case GeminiLiveSessionStatus::Failed:
    case GeminiLiveSessionStatus::Disconnected:
        return false;
    case GeminiLiveSessionStatus::Connecting:
    case GeminiLiveSessionStatus::Connected:
    case GeminiLiveSessionStatus::Stopping:
        break;
    }
    return true;
}

QString endCurrentSessionText()
{
    return localized("End the current Live session, then start your first project.");
}

FirstProjectStart::FirstProjectStart(
    const PanelServices& services, const Panel& panel, Published<OnboardingStep>& step)
    : m_services(services)
    , m_panel(panel)
    , m_step(step)
{
}

bool FirstProjectStart::isLiveBusy() const
{
    return isBusy(m_services.companion.session().state().status());
}

bool FirstProjectStart::canStart() const
{
    return m_panel.isVisible() && m_step() == OnboardingStep::FirstSession
        && m_services.account.isGoogleSignedIn()
        && m_services.companion.permissions().hasAllPermissions() && !isLiveBusy();
}

void FirstProjectStart::start(const QString& id)
{
    const auto& sessions = onboardingStarterSessions();
    const auto chosen = std::ranges::find(sessions, id.trimmed(), &OnboardingStarterSession::id);
    if (chosen == sessions.end()) {
        if (!project().isStarting()) finish(localized("Choose a first project and try again."));
        return;
    }
    project.change([&](FirstProject& project) { project.selectedID = chosen->id; });
    if (project().isStarting()) return;
    if (isLiveBusy()) return finish(endCurrentSessionText());
    if (!canStart() || m_services.account.isValidating()) {
        const auto step =
            stepOfMissingPermission(m_services.companion.permissions().permissionStatus());
        if (!step) return;
        finish();
        return m_step.set(*step);
    }

    project.change([&](FirstProject& project) {
        project.startingID = chosen->id;
        project.errorMessage = std::nullopt;
    });
    if (chosen->slug)
        return m_preparation.start(
            [this, slug = *chosen->slug](std::stop_token stop) { return prepare(slug, stop); });
    m_services.companion.guidedProjects().startFreeformOnboardingFirstProject();
    handOver();
}

Task<> FirstProjectStart::prepare(QString slug, std::stop_token stop)
{
    GuidedProjects& guides = m_services.companion.guidedProjects();
    const auto guide =
        co_await guides.loadOnboardingFirstProjectTemplate(slug, preferredWebUILocale(), stop);
    check();
    if (stop.stop_requested()) co_return;
    if (!guide)
        finish(localized("Quillfern could not load this guided project. Try again."));
    else if (!guides.applyOnboardingFirstProjectTemplate(*guide))
        finish(localized("Quillfern could not save this guided project. Try again."));
    else
        handOver();
}

void FirstProjectStart::handOver()
{
    m_isHandedOver = true;
    onPrepared();
}

void FirstProjectStart::check()
{
    if (m_isHandedOver || !project().isStarting() || canStart()) return;
    cancel();
    if (isLiveBusy()) finish(endCurrentSessionText());
}

void FirstProjectStart::cancel()
{
    m_preparation.cancel();
    m_isHandedOver = false;
    project.change([](FirstProject& project) { project.startingID = std::nullopt; });
}

void FirstProjectStart::finish(const std::optional<QString>& errorMessage)
{
    cancel();
    project.change([&](FirstProject& project) { project.errorMessage = errorMessage; });
}

void FirstProjectStart::forgetChoice()
{
    cancel();
    project.set({});
}
