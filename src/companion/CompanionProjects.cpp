#include "CompanionProjects.h"

#include "base/Localized.h"
#include "memory/LooseComparison.h"
#include "memory/WorkingContextNormalization.h"
#include "projects/ProjectContext.h"
#include "projects/ProjectPlan.h"

using Item = QuillfernProjectPlanItem;
using Selection = QuillfernProjectSelection;
using Action = QuillfernWorkingPlanPatchAction;

static bool isChallenge(const std::optional<QuillfernProject>& project)
{
    return project && project->sourceType == QuillfernProjectSourceType::ChallengeTemplate;
}

CompanionProjects::CompanionProjects(const CompanionServices& services, SessionRecorder& recorder)
    : m_services(services)
    , m_recorder(recorder)
{
    m_services.memory.challenges.onRecordPersisted = [this](const ChallengeRecord& record) {
        applyChallengeProgressToProject(record);
        m_services.storage.queueChallengeRecordSync(record);
    };
    // Of an earlier version, which kept plans without a project.
    m_services.storage.callbacks.onPlanWithoutProject = [this](const auto& context) {
        const auto& plan = *context.activePlan;
        addProject({.title = plan.titleText,
                       .sourceType = QuillfernProjectSourceType::Generated,
                       .context = withWorkingSummary({}, context.summaryText)},
            itemsOf(plan.steps, plan.titleText, m_services.clock.now()));
    };
}

// Projects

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

Selection CompanionProjects::addPlannedProject(
    const QuillfernProjectDetails& details, const QuillfernWorkingPlanPatch& plan)
{
    const auto& store = m_services.memory.projects;
    const auto known = details.sourceSlug
        ? store.activeProjectFrom(details.sourceType, *details.sourceSlug)
        : std::nullopt;
    const PlanItems old = known ? store.planItemsForProject(known->id) : PlanItems();
    const QDateTime now = m_services.clock.now();
    if (areStepsOf(old, normalizedSteps(plan.steps)))
        return addOrUpdateProject(details, patchedItems(old, plan, now));
    if (std::ranges::all_of(old, isComplete, &Item::status))
        return addOrUpdateProject(details, patchedItems({}, plan, now));
    return addProject(details, patchedItems({}, plan, now));
}

void CompanionProjects::deleteProject(QUuid id)
{
    const auto& atWork = m_services.memory.atWork.project();
    if (atWork && atWork->id == id) m_deletedPlan = planAtWork();
    if (!m_services.memory.projects.removeProject(id)) return;
    onProjectDeleted(id);
    m_services.storage.syncProjectDeletion(id);
}

void CompanionProjects::deleteAllProjects()
{
    m_deletedPlan = planAtWork();
    const auto ids = m_services.memory.projects.clearAllProjects();
    if (ids.empty()) return;
    for (const QUuid& id : ids) onProjectDeleted(id);
    m_services.storage.syncAllProjectsDeletion(ids);
}

std::optional<Selection> CompanionProjects::placeForWork(const QString& title)
{
    const auto& atWork = m_services.memory.atWork;
    if (atWork.isInSession()) return atWork.selection();
    const auto selection =
        m_services.memory.projects.ensureActiveSelection(title, title, m_services.clock.now());
    m_services.storage.syncProjectCreation(selection);
    return selection;
}

void CompanionProjects::instruct(const QString& text)
{
    if (const auto place = placeForWork({})) setInstructions(place->projectID, {.text = text});
}

void CompanionProjects::setInstructions(QUuid projectID, const SessionInstructions& instructions)
{
    auto& store = m_services.memory.projects;
    store.updateProject(projectID, [&](QuillfernProject& project) {
        project.context = withInstructions(project.context, instructions);
    });
    if (const auto project = store.project(projectID)) m_services.storage.syncProject(*project);
}

// What changes a plan

void CompanionProjects::applyTurn(const QString& question, const QString& answer,
    const std::optional<QuillfernWorkingContextPatch>& contextPatch,
    const std::optional<QuillfernWorkingPlanPatch>& planPatch, std::optional<PlanPurpose> purpose)
{
    if (planPatch) applyPatch(*planPatch, purpose);

    const auto news = contextPatch.value_or(QuillfernWorkingContextPatch());
    m_services.memory.workingContext.applyTurn(question, answer, news.recentEvents);
    const auto& project = m_services.memory.atWork.project();
    if (!project || !news.summaryText) return;
    auto& store = m_services.memory.projects;
    const QUuid id = project->id;
    store.updateProject(id, [&](QuillfernProject& project) {
        project.context = withWorkingSummary(project.context, *news.summaryText);
    });
    m_services.storage.syncProject(*store.project(id));
}

void CompanionProjects::applyPatch(
    const QuillfernWorkingPlanPatch& patch, std::optional<PlanPurpose> purpose)
{
    using Status = QuillfernWorkingPlanStatus;
    const Status status = patch.status.value_or(Status::Active);
    if (patch.action == Action::Clear || patch.action == Action::Abandon
        || status == Status::Abandoned)
        return m_services.bar.change(hidePlan);

    PlanItems plan = planAtWork();
    if (patch.action == Action::Complete || status == Status::Completed) {
        for (Item& item : plan)
            if (!isComplete(item.status)) item.status = QuillfernProjectPlanItemStatus::Done;
        changePlanAtWork(plan);
        return m_services.bar.presentPlan();
    }

    const PlanSteps steps = normalizedSteps(patch.steps);
    if (steps.empty() && patch.action == Action::Replace) return; // it says nothing
    const bool isChange =
        purpose == PlanPurpose::Change || (!purpose && patch.action == Action::Update);
    const bool mayRewrite =
        isChange && !plan.empty() && !isChallenge(m_services.memory.atWork.project());
    if (steps.empty() || mayRewrite || areStepsOf(plan, steps))
        changePlanAtWork(patchedItems(std::move(plan), patch, m_services.clock.now()));
    else
        startPlan(
            patch.titleText.value_or(QString()), patchedItems({}, patch, m_services.clock.now()));
    m_services.bar.presentPlan();
}

void CompanionProjects::showPlan(const GeminiLiveTodoPlan& plan, NewPlans newPlans)
{
    const auto& atWork = m_services.memory.atWork;
    if (isPlanAtWork(plan) || returnToPlan(plan)) {
        changePlanAtWork(withProgress(planAtWork(), plan));
    } else {
        const bool isDeleted = !atWork.project() && areStepsOf(m_deletedPlan, plan.tasks);
        if (newPlans == NewPlans::Ignore || isDeleted) return;
        startPlan(plan.titleText, itemsOf(plan.tasks, plan.titleText, m_services.clock.now()));
    }
    m_services.bar.presentPlan();
}

// In doubt it is another one: then nothing of the old plan is lost.
bool CompanionProjects::isPlanAtWork(const GeminiLiveTodoPlan& plan) const
{
    const auto& known = m_services.memory.atWork.plan();
    if (!known) return false;
    const auto& challenge = m_services.memory.challenges.activeChallenge();
    return areStepsOf(planAtWork(), plan.tasks)
        || (plan.titleText == known->titleText && plan.titleText != normalizedPlanTitle({}))
        || (isChallenge(m_services.memory.atWork.project()) && challenge
            && planBelongsToChallenge(plan, *challenge));
}

// The talk may come back to a plan that it has left.
bool CompanionProjects::returnToPlan(const GeminiLiveTodoPlan& plan)
{
    const auto& store = m_services.memory.projects;
    for (const Selection& earlier : m_recorder.placesOfSession()) {
        if (!store.activeProject(earlier.projectID)
            || !areStepsOf(store.planItemsForProject(earlier.projectID), plan.tasks))
            continue;
        goOnIn(earlier);
        return true;
    }
    return false;
}

void CompanionProjects::startPlan(const QString& title, PlanItems plan)
{
    const auto& project = m_services.memory.atWork.project();
    if (project && !isChallenge(project)
        && std::ranges::all_of(planAtWork(), isComplete, &Item::status)) {
        m_recorder.nameIfUntitled(
            *m_services.memory.atWork.selection(), title, m_services.clock.now());
        return changePlanAtWork(plan);
    }
    goOnIn(addProject(
        {.title = title, .sourceType = QuillfernProjectSourceType::Generated}, std::move(plan)));
}

// Without a new connection. What was said before stays where it was said.
void CompanionProjects::goOnIn(const Selection& selection)
{
    if (!m_services.memory.atWork.isInSession()) return; // it is selected
    m_services.memory.atWork.beginSession(selection);
    m_recorder.goOnInProjectAtWork();
    m_services.bar.change(leaveFormerProject);
}

// Items

PlanItems CompanionProjects::planAtWork() const
{
    const auto& project = m_services.memory.atWork.project();
    return project ? m_services.memory.projects.planItemsForProject(project->id) : PlanItems();
}

void CompanionProjects::changePlanAtWork(const PlanItems& plan)
{
    const auto project = m_services.memory.atWork.project();
    if (isChallenge(project))
        finishChallengeSteps(plan);
    else if (project && plan != planAtWork())
        replacePlan(project->id, plan);
}

void CompanionProjects::replacePlan(QUuid projectID, const PlanItems& plan)
{
    auto& store = m_services.memory.projects;
    const auto previous = store.planItemsForProject(projectID);
    const auto updated = replacePlanItems(store, plan, projectID, m_services.clock.now());
    recordPlanUpdate(projectID, previous);
    m_services.storage.startProjectPlanSync(projectID, updated);
}

// The record of a challenge tells how far it is; its project follows.
void CompanionProjects::finishChallengeSteps(const PlanItems& plan)
{
    ChallengeProgressUpdate update;
    for (const Item& item : plan) {
        if (!isComplete(item.status)) continue;
        if (const auto step = item.metadata.find("challenge_step_id"); step != item.metadata.end())
            update.completedStepIDs += step->second;
        if (const auto checkpoint = item.metadata.find("challenge_checkpoint_id");
            checkpoint != item.metadata.end())
            update.completedCheckpointIDs += checkpoint->second;
    }
    auto& challenges = m_services.memory.challenges;
    if (plan == planAtWork() || !challenges.activeChallenge()) return;
    update.challengeID = challenges.activeChallenge()->challengeID;
    challenges.updateProgress(update);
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

void CompanionProjects::recordPlanUpdate(QUuid projectID, const PlanItems& previous)
{
    auto& store = m_services.memory.projects;
    const auto message = ::recordPlanUpdate(
        store, projectID, previous, store.planItemsForProject(projectID), m_services.clock.now());
    if (message)
        m_services.storage.syncProjectMessages(message->projectID, message->sessionID, {*message});
}
