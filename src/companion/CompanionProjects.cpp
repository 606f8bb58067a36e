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

// Whether a title tells which plan is meant.
static bool isTelling(const std::optional<QString>& title)
{
    return title && normalizedPlanTitle(*title) != normalizedPlanTitle({});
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
    const auto added = insertProject(details, std::move(plan));
    m_services.memory.projects.selectProject(added.projectID, added.sessionID);
    return added;
}

Selection CompanionProjects::insertProject(const QuillfernProjectDetails& details, PlanItems plan)
{
    for (std::size_t index = 0; index < plan.size(); ++index) plan[index].sortOrder = qint64(index);
    auto& store = m_services.memory.projects;
    const auto selection = store.insertProject(details, m_services.clock.now(), std::move(plan));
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

void CompanionProjects::renameProject(QUuid id, const QString& title)
{
    auto& store = m_services.memory.projects;
    const QDateTime now = m_services.clock.now();
    const auto former = store.project(id);
    const auto renamed = store.renameProject(id, title, now);
    if (!renamed) return;
    m_formerTitles[id] += former->title;
    m_services.storage.syncProject(*renamed);
    const PlanItems plan = planOf(id);
    if (planTitle(plan).value_or(QString()).compare(former->title, Qt::CaseInsensitive) == 0)
        m_services.storage.startProjectPlanSync(
            id, replacePlanItems(store, withPlanTitle(plan, renamed->title), id, now));
}

void CompanionProjects::deleteProject(QUuid id)
{
    if (m_services.memory.atWork.is(id)) m_deletedPlan = planOf(id);
    if (!m_services.memory.projects.removeProject(id)) return;
    onProjectDeleted(id);
    m_services.storage.syncProjectDeletion(id);
}

void CompanionProjects::deleteAllProjects()
{
    m_deletedPlan = m_services.memory.atWork.place().plan;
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

CompanionProjects::Landing CompanionProjects::applyTurn(const WorkPlace& asked, const Turn& turn)
{
    Landing landing = turn.planPatch ? applyPatch(asked, *turn.planPatch, turn.purpose) : Landing();
    if (!landing.place && projectAt(asked)) landing.place = asked.selection;
    if (!landing.place && asked.selection) return landing; // of a deleted project nothing is kept

    const auto news = turn.contextPatch.value_or(QuillfernWorkingContextPatch());
    m_services.memory.workingContext.applyTurn(turn.question, turn.answer, news.recentEvents,
        landing.place ? std::optional(formatUuid(landing.place->projectID)) : std::nullopt);
    if (!landing.place || !news.summaryText) return landing;
    auto& store = m_services.memory.projects;
    store.updateProject(landing.place->projectID, [&](QuillfernProject& project) {
        project.context = withWorkingSummary(project.context, *news.summaryText);
    });
    m_services.storage.syncProject(*store.project(landing.place->projectID));
    return landing;
}

bool CompanionProjects::isStillAt(const WorkPlace& asked) const
{
    const auto& atWork = m_services.memory.atWork;
    return !atWork.hasTalkBegunSince(asked)
        && m_services.session.state().status() != GeminiLiveSessionStatus::Stopping
        && (!atWork.selection() || (asked.selection && atWork.is(asked.selection->projectID)));
}

std::optional<QuillfernProject> CompanionProjects::projectAt(const WorkPlace& place) const
{
    return place.selection ? m_services.memory.projects.activeProject(place.selection->projectID)
                           : std::nullopt;
}

CompanionProjects::Landing CompanionProjects::applyPatch(const WorkPlace& asked,
    const QuillfernWorkingPlanPatch& patch, std::optional<PlanPurpose> purpose)
{
    const auto& atWork = m_services.memory.atWork;
    const auto project = projectAt(asked);
    if (patch.action == Action::Clear || patch.action == Action::Abandon
        || patch.status == QuillfernWorkingPlanStatus::Abandoned) {
        if (project && atWork.is(project->id)) m_services.bar.change(hidePlan);
        return {};
    }
    if (patch.action == Action::Replace && !finishesPlan(patch)
        && normalizedSteps(patch.steps).empty())
        return {}; // it says nothing

    const QDateTime now = m_services.clock.now();
    auto place = asked.selection;
    if (!isNewPlan(asked, patch, purpose)) {
        const auto changed =
            project ? patchedSince(asked.plan, planOf(project->id), patch, now) : std::nullopt;
        if (!changed) return {};
        changePlan(project->id, *changed);
    } else if (isSketchedSince(asked, patch.titleText)) {
        place = atWork.selection();
        changePlan(place->projectID, patchedItems(planOf(place->projectID), patch, now));
    } else {
        place = startPlan(asked, patch.titleText.value_or(QString()), patchedItems({}, patch, now));
    }
    if (atWork.is(place->projectID)) m_services.bar.presentPlan();
    return {.place = place, .hasChangedPlan = true};
}

// Plans for different things may well have the same steps.
bool CompanionProjects::isNewPlan(const WorkPlace& asked, const QuillfernWorkingPlanPatch& patch,
    std::optional<PlanPurpose> purpose) const
{
    const PlanSteps steps = normalizedSteps(patch.steps);
    if (steps.empty() || finishesPlan(patch)) return false;
    if (purpose == PlanPurpose::New || asked.plan.empty()) return true;
    if (purpose == PlanPurpose::Change || patch.action == Action::Update)
        return isChallenge(projectAt(asked)) && !areStepsOf(asked.plan, steps);
    return !areStepsOf(asked.plan, steps)
        || (isTelling(patch.titleText)
            && !isTitleOf(asked.selection->projectID, asked.plan, *patch.titleText));
}

// While the model waits for a new plan, it may show a first one of its own.
bool CompanionProjects::isSketchedSince(
    const WorkPlace& asked, const std::optional<QString>& title) const
{
    const auto& atWork = m_services.memory.atWork;
    if (!atWork.isInSession() || atWork.hasTalkBegunSince(asked)) return false;
    const PlanItems plan = atWork.place().plan;
    return isTelling(title) && isTelling(planTitle(plan)) && isSameTitle(*planTitle(plan), *title)
        && std::ranges::find_first_of(plan, asked.plan, {}, &Item::id, &Item::id) == plan.end();
}

void CompanionProjects::showPlan(const GeminiLiveTodoPlan& plan, NewPlans newPlans)
{
    const auto& atWork = m_services.memory.atWork;
    if (const auto place = placeOf(plan)) {
        if (!atWork.is(place->projectID)) goOnIn(*place);
        changePlan(place->projectID, withProgress(planOf(place->projectID), plan));
    } else {
        const bool isDeleted = !atWork.project() && areStepsOf(m_deletedPlan, plan.tasks);
        if (newPlans == NewPlans::Ignore || isDeleted) return;
        startPlan(atWork.place(), plan.titleText,
            itemsOf(plan.tasks, plan.titleText, m_services.clock.now()));
    }
    if (const auto& shown = atWork.plan())
        m_services.memory.workingContext.notePlan(shown->titleText);
    m_services.bar.presentPlan();
}

// The project at work, or one that the talk has left and may come back to. In doubt the plan is
// another one: then nothing of an old one is lost.
std::optional<Selection> CompanionProjects::placeOf(const GeminiLiveTodoPlan& plan) const
{
    const auto& atWork = m_services.memory.atWork;
    auto places = m_recorder.placesOfSession();
    const auto here = atWork.plan() ? atWork.selection() : std::nullopt;
    if (here) places.insert(places.begin(), *here);
    std::erase_if(places, [&](const Selection& place) {
        return !m_services.memory.projects.activeProject(place.projectID)
            || !areStepsOf(planOf(place.projectID), plan.tasks);
    });
    const bool hasTitle = isTelling(plan.titleText);
    for (const Selection& place : places)
        if (hasTitle && isTitleOf(place.projectID, planOf(place.projectID), plan.titleText))
            return place;

    const auto& challenge = m_services.memory.challenges.activeChallenge();
    if (here
        && ((hasTitle && plan.titleText == atWork.plan()->titleText)
            || (isChallenge(atWork.project()) && challenge
                && planBelongsToChallenge(plan, *challenge))))
        return here;

    // Models word a title anew each time. But a plan that is new has not been worked on.
    const bool isUnderWay = std::ranges::any_of(plan.tasks, [](const GeminiLiveTodoTask& task) {
        return isComplete(task.status) || task.status == GeminiLiveTodoTaskStatus::Blocked;
    });
    if (places.empty() || (hasTitle && !isUnderWay)) return std::nullopt;
    return places.front();
}

// Any title suits a plan that has none yet.
bool CompanionProjects::isTitleOf(
    QUuid projectID, const PlanItems& plan, const QString& title) const
{
    const auto own = planTitle(plan);
    if (own && !isTelling(own)) return true;
    QStringList known;
    if (own) known += *own;
    if (const auto project = m_services.memory.projects.project(projectID)) known += project->title;
    if (const auto former = m_formerTitles.find(projectID); former != m_formerTitles.end())
        known += former->second;
    return std::ranges::any_of(known, [&](const QString& one) { return isSameTitle(one, title); });
}

Selection CompanionProjects::startPlan(const WorkPlace& asked, const QString& title, PlanItems plan)
{
    const auto project = projectAt(asked);
    if (project && !isChallenge(project)
        && std::ranges::all_of(planOf(project->id), isComplete, &Item::status)) {
        m_recorder.nameIfUntitled(*asked.selection, title, m_services.clock.now());
        changePlan(project->id, plan);
        return *asked.selection;
    }
    const bool isWanted = isStillAt(asked);
    const auto added = insertProject(
        {.title = title, .sourceType = QuillfernProjectSourceType::Generated}, std::move(plan));
    if (isWanted) goOnIn(added);
    return added;
}

// Without a new connection. What was said before stays where it was said.
void CompanionProjects::goOnIn(const Selection& selection)
{
    m_services.memory.projects.selectProject(selection.projectID, selection.sessionID);
    if (!m_services.memory.atWork.isInSession()) return;
    m_services.memory.atWork.moveSession(selection);
    m_recorder.goOnInProjectAtWork();
    m_services.bar.change(leaveFormerProject);
}

// Items

PlanItems CompanionProjects::planOf(QUuid projectID) const
{
    return m_services.memory.projects.planItemsForProject(projectID);
}

void CompanionProjects::changePlan(QUuid projectID, const PlanItems& plan)
{
    if (plan == planOf(projectID)) return;
    const auto project = m_services.memory.projects.project(projectID);
    if (isChallenge(project))
        finishChallengeSteps(project->sourceSlug.value_or(QString()), plan);
    else
        replacePlan(projectID, plan);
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
void CompanionProjects::finishChallengeSteps(const QString& challengeID, const PlanItems& plan)
{
    ChallengeProgressUpdate update{.challengeID = challengeID};
    for (const Item& item : plan) {
        if (!isComplete(item.status)) continue;
        if (const auto step = item.metadata.find("challenge_step_id"); step != item.metadata.end())
            update.completedStepIDs += step->second;
        if (const auto checkpoint = item.metadata.find("challenge_checkpoint_id");
            checkpoint != item.metadata.end())
            update.completedCheckpointIDs += checkpoint->second;
    }
    m_services.memory.challenges.updateProgressOf(challengeID, update);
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
