#include "LiveMode.h"

#include "base/Localized.h"
#include "projects/ProjectPlan.h"

bool LiveMode::startLiveMode(WhenRunning whenRunning, LiveStartPlanMode planMode,
    const std::optional<QuillfernProjectSelection>& madeForIt)
{
    if (!m_services.permissions.hasRequiredLivePermissions()) return false;
    const bool isRunning = m_services.session.state().isActive();
    if (isRunning && whenRunning == WhenRunning::Refuse) return false;

    QuillfernProjectStore& projects = m_services.memory.projects;
    const bool hadProject = projects.selectedProjectID() || !projects.activeProjects().empty();
    const auto selection = projects.ensureActiveSelection({}, {}, m_services.clock.now());
    m_disposableProject =
        madeForIt == selection || !hadProject ? std::optional(selection) : std::nullopt;
    m_services.storage.syncProjectCreation(selection);

    onStarting();
    m_services.bar.clearScreenQuestionAnswerPreview();
    showAdaptiveBar();
    if (!m_services.shortcuts.isPushToTalkAvailable())
        qWarning("⚠️ Gemini Live starting without hold-to-talk shortcuts - accessibility "
                 "permission required");
    m_services.projects.applyActiveChallengePlanToWorkingContext();
    applyLiveStartPlanMode(planMode);
    m_services.projects.refreshLiveWorkingContext(CompanionProjects::Bar::Reveal);
    presentSessionStartCardIfMinimized();

    if (isRunning) {
        restartLiveSessionIfRunning(selection);
    } else {
        m_services.recorder.setPendingSelection(selection);
        m_services.session.start();
    }
    return true;
}

void LiveMode::startQuickLiveMode()
{
    if (!m_services.permissions.hasRequiredLivePermissions()) return;
    const auto selection = m_services.projects.addProject({.title = localized("Untitled project")});
    m_services.session.settings().applySessionContext({});
    if (!startLiveMode(WhenRunning::Refuse, LiveStartPlanMode::FreshUnlessPlanned, selection))
        m_disposableProject = std::nullopt;
}

void LiveMode::applyLiveStartPlanMode(LiveStartPlanMode mode)
{
    if (mode == LiveStartPlanMode::RestoreProjectPlan) m_services.projects.restoreProjectPlan();
    if (mode != LiveStartPlanMode::FreshUnlessPlanned) return;
    const QuillfernProjectStore& projects = m_services.memory.projects;
    if (!projects.selectedProjectID()
        || std::ranges::all_of(
            projects.planItemsForProject(*projects.selectedProjectID()), isComplete))
        m_services.memory.workingContext.clearPlanForFreshLiveSession();
}

void LiveMode::presentSessionStartCardIfMinimized()
{
    if (m_services.bar.state().content.mode != AdaptiveBarMode::Minimized) return;
    m_services.bar.presentSessionStartCard(m_services.memory.projects.selectedProject(),
        !m_services.session.state().sessionContextText().isEmpty());
}

void LiveMode::restartLiveSessionIfRunning(std::optional<QuillfernProjectSelection> selection)
{
    if (!m_services.session.state().isActive()) return;
    const QuillfernProjectStore& projects = m_services.memory.projects;
    if (!selection && projects.selectedProjectID() && projects.selectedSessionID())
        selection = {*projects.selectedProjectID(), *projects.selectedSessionID()};
    m_services.recorder.setPendingSelection(selection);
    m_services.session.restartSession();
}

void LiveMode::stopSession()
{
    onStopping();
    m_disposableProject = std::nullopt;
    m_services.recorder.setPendingSelection(std::nullopt);
    m_services.session.stop();
    m_services.bar.resetToIdleMinimized();
}

bool LiveMode::canDiscardSessionWithoutSummary() const
{
    return m_services.account.isDeveloperAccount() && m_services.account.isDeveloperModeEnabled()
        && m_disposableProject && m_services.session.state().isActive();
}

void LiveMode::discardSessionWithoutSummary()
{
    if (!canDiscardSessionWithoutSummary()) return;
    const QUuid projectID = std::exchange(m_disposableProject, std::nullopt)->projectID;
    onStopping();
    m_services.session.discardSession();
    m_services.bar.resetToIdleMinimized();
    m_services.projects.deleteProject(projectID);
}

void LiveMode::forgetProject(QUuid id)
{
    if (m_disposableProject && m_disposableProject->projectID == id)
        m_disposableProject = std::nullopt;
}

void LiveMode::showAdaptiveBar(const std::optional<AdaptiveBarScreen>& centeredOn)
{
    m_services.bar.change(
        [](AdaptiveBarState& state) { state.content.mode = AdaptiveBarMode::Minimized; });
    if (centeredOn) m_services.bar.centerOnScreen(centeredOn, Movement::AtOnce);
    m_services.barWindows.show();
}
