#include "CompanionProjects.h"

#include "WorkingPlanItems.h"
#include "challenges/ChallengeCurriculumLibrary.h"
#include "projects/ProjectPlan.h"

using Selection = QuillfernProjectSelection;

CompanionProjects::CompanionProjects(Services services) : m_services(std::move(services))
{
    m_services.memory.challenges.onRecordPersisted = [this](const ChallengeRecord& record) {
        applyChallengeProgressToProject(record);
        m_services.storage.queueChallengeRecordSync(record);
    };
    auto& callbacks = m_services.storage.callbacks;
    callbacks.onChallengePlanLoaded = [this] { applyActiveChallengePlanToWorkingContext(); };
    callbacks.onWorkingContextLoaded = [this](Bar bar) { refreshLiveWorkingContext(bar); };
}

Selection CompanionProjects::addProject(const QuillfernProjectDetails& details, PlanItems plan)
{
    for (std::size_t index = 0; index < plan.size(); ++index) plan[index].sortOrder = qint64(index);
    auto& store = m_services.memory.projects;
    const auto selection = store.addProject(details, m_services.clock.now(), std::move(plan));
    m_services.storage.syncProjectCreation(selection);
    recordPlanUpdate(selection.projectID, {});
    return selection;
}

Selection CompanionProjects::addOrUpdateProject(
    const QuillfernProjectDetails& details, const std::optional<PlanItems>& plan)
{
    auto& store = m_services.memory.projects;
    const auto selection = store.selectExistingProject(details.sourceType, details.sourceSlug);
    if (!selection) return addProject(details, plan.value_or(PlanItems()));

    store.updateProjectDetails(selection->projectID, details, m_services.clock.now());
    m_services.storage.syncProjectCreation(*selection);
    if (plan) replacePlan(selection->projectID, *plan);
    return *selection;
}

void CompanionProjects::deleteProject(QUuid id)
{
    auto& store = m_services.memory.projects;
    const bool wasSelected = store.selectedProjectID() == id;
    if (!store.removeProject(id)) return;
    onProjectDeleted(id);
    if (wasSelected) {
        restoreProjectPlan();
        refreshLiveWorkingContext(Bar::Leave);
    }
    m_services.storage.syncProjectDeletion(id);
}

void CompanionProjects::deleteAllProjects()
{
    const auto ids = m_services.memory.projects.clearAllProjects();
    if (ids.empty()) return;
    for (const QUuid& id : ids) onProjectDeleted(id);
    restoreProjectPlan();
    refreshLiveWorkingContext(Bar::Leave);
    m_services.storage.syncAllProjectsDeletion(ids);
}

void CompanionProjects::applyTurn(const QString& question, const QString& answer,
    const std::optional<QuillfernWorkingContextPatch>& contextPatch,
    const std::optional<QuillfernWorkingPlanPatch>& planPatch, ChallengeSource challengeSource)
{
    auto& context = m_services.memory.workingContext;
    const auto previousPlan = context.currentSnapshot().activePlan;
    context.applyTurn(question, answer, contextPatch, planPatch, challengeSource);
    refreshLiveWorkingContext(Bar::Reveal);

    const auto project = m_services.memory.projects.selectedProject();
    const auto& plan = context.currentSnapshot().activePlan;
    if (!planPatch || !plan || !project) return;
    const auto items =
        changedPlanItems(*project, m_services.memory.projects.planItemsForProject(project->id),
            {previousPlan, *plan, *planPatch}, m_services.clock.now());
    if (items) replacePlan(project->id, *items);
}

void CompanionProjects::handleLiveTodoPlanDirective(const GeminiLiveTodoPlanDirective& directive)
{
    const auto& challenge = m_services.memory.challenges.activeChallenge();
    const auto shown = m_services.memory.workingContext
                           .syncVisibleTodoPlan(directive,
                               challenge ? std::optional(challenge->challengeID) : std::nullopt)
                           .value_or(directive);
    m_services.bar.applyTodoPlanDirective(shown);
    if (shown.plan) m_services.barWindows.show();
    keepLivePlan();
}

// So that the user goes on there when they come back to the project.
void CompanionProjects::keepLivePlan()
{
    const auto project = m_services.memory.projects.selectedProject();
    const auto& plan = m_services.memory.workingContext.currentSnapshot().activePlan;
    // Another one may have been selected since the session began.
    if (!project || !plan || m_services.recorder.projectOfSession() != project->id) return;
    const auto items = livePlanItems(*project,
        m_services.memory.projects.planItemsForProject(project->id), *plan, m_services.clock.now());
    if (items) replacePlan(project->id, *items);
}

void CompanionProjects::restoreProjectPlan()
{
    const auto& store = m_services.memory.projects;
    const auto& challenges = m_services.memory.challenges;
    const auto plan = store.selectedProjectID()
        ? workingPlan(store, *store.selectedProjectID(), m_services.clock.now())
        : std::nullopt;
    auto& context = m_services.memory.workingContext;
    if (plan
        && (!plan->sourceChallengeID || challenges.isCurrentChallenge(*plan->sourceChallengeID)))
        context.replaceActivePlan(plan);
    else
        context.clearPlanForFreshLiveSession();
}

bool CompanionProjects::applyActiveChallengePlanToWorkingContext()
{
    const auto& challenges = m_services.memory.challenges;
    const auto& active = challenges.activeChallenge();
    const auto activeID = active ? std::optional(active->challengeID) : std::nullopt;

    std::vector<ChallengeProgressSnapshot> others = challenges.allChallenges();
    std::erase_if(
        others, [](const auto& challenge) { return challenge.status == ChallengeStatus::Active; });
    std::vector<ChallengeProgressSnapshot> templates;
    for (const QString& slug : ChallengeCurriculumLibrary::templateSlugs())
        if (const auto record = ChallengeCurriculumLibrary::record(slug, m_services.clock.now()))
            templates.push_back(ChallengeProgressSnapshot::of(*record));

    auto& context = m_services.memory.workingContext;
    const bool isCleared = context.clearChallengePlanKeeping(activeID)
        || context.clearChallengePlanMatching(others)
        || context.clearPlansOfInactiveChallenges(templates, activeID);
    if (isCleared) refreshLiveWorkingContext(Bar::Reveal);
    return isCleared;
}

void CompanionProjects::refreshLiveWorkingContext(Bar bar)
{
    const auto plan = m_services.memory.workingContext.todoPlanDirective();
    if (plan) {
        m_services.bar.applyTodoPlanDirective(
            *plan, bar == Bar::Reveal ? PlanOrigin::Live : PlanOrigin::RestoredForResume);
        if (bar == Bar::Reveal) m_services.barWindows.show();
    } else if (m_services.bar.state().onboardingPresentationKind
        != AdaptiveBarOnboardingPresentationKind::FirstProjectHandoff) {
        m_services.bar.applyTodoPlanDirective({.shouldHidePlan = true});
    }
}

void CompanionProjects::applyChallengeProgressToProject(const ChallengeRecord& record)
{
    auto& store = m_services.memory.projects;
    const auto project =
        store.activeProjectFrom(QuillfernProjectSourceType::ChallengeTemplate, record.id);
    if (!project) return;
    const auto previous = store.planItemsForProject(project->id);
    const auto updated = applyChallengeProgress(store, record, m_services.clock.now());
    if (!updated) return;
    recordPlanUpdate(project->id, previous);
    m_services.storage.startProjectPlanSync(project->id, *updated);
}

void CompanionProjects::replacePlan(QUuid projectID, const PlanItems& plan)
{
    auto& store = m_services.memory.projects;
    const auto previous = store.planItemsForProject(projectID);
    const auto updated = replacePlanItems(store, plan, projectID, m_services.clock.now());
    recordPlanUpdate(projectID, previous);
    m_services.storage.startProjectPlanSync(projectID, updated);
}

void CompanionProjects::recordPlanUpdate(QUuid projectID, const PlanItems& previous)
{
    auto& store = m_services.memory.projects;
    const auto message = ::recordPlanUpdate(
        store, projectID, previous, store.planItemsForProject(projectID), m_services.clock.now());
    if (message)
        m_services.storage.syncProjectMessages(message->projectID, message->sessionID, {*message});
}
