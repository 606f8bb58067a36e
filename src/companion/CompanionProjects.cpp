#include "CompanionProjects.h"

#include "base/Localized.h"
#include "challenges/ChallengeLimits.h"
#include "memory/WorkingContextNormalization.h"
#include "projects/ChallengePlanItems.h"
#include "projects/EarlierWork.h"
#include "projects/ProjectPlan.h"

using Item = QuillfernProjectPlanItem;
using Selection = QuillfernProjectSelection;
using Action = QuillfernWorkingPlanPatchAction;
using Author = PlanOwners::Author;

static bool isChallenge(const std::optional<QuillfernProject>& project)
{
    return project && project->sourceType == QuillfernProjectSourceType::ChallengeTemplate;
}

// A part of a challenge takes other steps only if it consists of steps, and only so many.
static bool hasRoomFor(const PlanItems& changed, const PlanItems& part)
{
    if (part.empty() || std::ranges::equal(changed, part, {}, &Item::id, &Item::id)) return true;
    return part.front().kind == QuillfernProjectPlanItemKind::Step
        && changed.size() <= std::max<std::size_t>(part.size(), ChallengeLimits::steps);
}

CompanionProjects::CompanionProjects(const CompanionServices& services, SessionRecorder& recorder)
    : m_services(services)
    , m_recorder(recorder)
    , m_owners(services.memory)
{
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

Selection CompanionProjects::addPlannedProject(const QuillfernProjectDetails& details,
    const QuillfernWorkingPlanPatch& plan, const WorkPlace& asked)
{
    auto& store = m_services.memory.projects;
    const QDateTime now = m_services.clock.now();
    const auto known = details.sourceSlug ? projectLike(details) : projectAt(asked);
    const PlanItems old = known ? planOf(known->id) : PlanItems();
    const GeminiLiveTodoPlan drawn{details.title, {}, normalizedSteps(plan.steps)};
    const bool isSame = known && !isChallenge(known)
        && ((details.sourceSlug && old.empty())
            || m_owners.ownerOf(drawn, {{known->id, {}}}, Author::PlannerOfNewPlan));
    const auto place = isSame ? store.selectProject(known->id) : std::nullopt;
    if (!place) return addProject(details, patchedItems({}, plan, {}, now));
    changePlan(place->projectID, patchedItems(old, plan, old, now));
    return *place;
}

// The next client's website has the same name, but other instructions.
std::optional<QuillfernProject> CompanionProjects::projectLike(
    const QuillfernProjectDetails& details) const
{
    const auto instructionsIn = [](const ProjectContext& context) {
        return sessionInstructions({.context = context}).text;
    };
    for (const QuillfernProject& project : m_services.memory.projects.activeProjects())
        if (project.sourceType == details.sourceType && project.sourceSlug == details.sourceSlug
            && instructionsIn(project.context) == instructionsIn(details.context))
            return project;
    return std::nullopt;
}

void CompanionProjects::renameProject(QUuid id, const QString& title)
{
    auto& store = m_services.memory.projects;
    const QDateTime now = m_services.clock.now();
    const auto former = store.project(id);
    const auto renamed = store.renameProject(id, title, now);
    if (!renamed) return;
    m_owners.noteFormerTitle(id, former->title);
    m_services.storage.syncProject(*renamed);
    const PlanItems plan = store.planItemsForProject(id);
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
    changeContext(projectID,
        [&](const ProjectContext& context) { return withInstructions(context, instructions); });
}

void CompanionProjects::keepWishes(QUuid projectID, const QStringList& wishes)
{
    if (wishes.isEmpty()) return;
    const QDate today = m_services.clock.now().toLocalTime().date();
    changeContext(projectID,
        [&](const ProjectContext& context) { return withWishes(context, wishes, today); });
}

void CompanionProjects::changeContext(
    QUuid projectID, const std::function<ProjectContext(const ProjectContext&)>& change)
{
    auto& store = m_services.memory.projects;
    store.updateProject(
        projectID, [&](QuillfernProject& project) { project.context = change(project.context); });
    if (const auto project = store.project(projectID)) m_services.storage.syncProject(*project);
}

// What changes a plan

CompanionProjects::Landing CompanionProjects::applyTurn(const WorkPlace& asked, const Turn& turn)
{
    Landing landing = turn.planPatch ? applyPatch(asked, turn) : Landing();
    if (landing.hadNoRoom || (turn.isOnlyPlan && !landing.hasChangedPlan)) return landing;
    if (!landing.place && projectAt(asked)) landing.place = asked.selection;
    if (!landing.place && asked.selection) return landing; // of a deleted project nothing is kept
    if (!landing.place && !turn.firstTitle.isEmpty() && isStillAt(asked))
        landing.place = placeForWork(turn.firstTitle);

    const auto news = turn.contextPatch.value_or(QuillfernWorkingContextPatch());
    m_services.memory.workingContext.applyTurn(turn.question, turn.answer, news.recentEvents,
        landing.place ? std::optional(formatUuid(landing.place->projectID)) : std::nullopt);
    if (!landing.place || news.summaryText.value_or(QString()).trimmed().isEmpty()) return landing;
    changeContext(landing.place->projectID, [&](const ProjectContext& context) {
        return withNotedSummary(context, *news.summaryText, asked.notes);
    });
    return landing;
}

void CompanionProjects::keepMessages(
    const Selection& place, std::vector<QuillfernProjectMessage> messages)
{
    QuillfernProjectStore& projects = m_services.memory.projects;
    const QDateTime now = m_services.clock.now();
    projects.completeMessages(messages, place, now);
    projects.addMessages(messages);
    projects.recordSessionActivity(place.projectID, place.sessionID, now);
    m_services.storage.syncProjectMessages(place.projectID, place.sessionID, messages);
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

CompanionProjects::Landing CompanionProjects::applyPatch(const WorkPlace& asked, const Turn& turn)
{
    const QuillfernWorkingPlanPatch& patch = *turn.planPatch;
    const auto purpose = turn.purpose;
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
    const QString title = patch.titleText.value_or(QString());
    const GeminiLiveTodoPlan drawn{title, {}, normalizedSteps(patch.steps)};
    const auto author = purpose == PlanPurpose::New ? Author::PlannerOfNewPlan : Author::Planner;
    // A planner may answer with another plan than the one that it was to change.
    const bool isCalledSo = turn.isPlanNamed || !project || m_owners.keepsTitle(project->id, title);
    const bool isOthers = !isCalledSo && m_owners.placeOfPlan(title);
    const bool isForOwnPlan =
        (purpose ? purpose == PlanPurpose::Change : patch.action == Action::Update)
        && (isCalledSo || areStepsOf(asked.plan, drawn.tasks));
    const bool isGivenUp = project && m_owners.isGivenUp(project->id);
    const PlanItems steps = project ? planOf(project->id) : PlanItems();
    const bool isNewByStep = asked.plan.empty() && !patch.insertedSteps.empty()
        && (steps.empty() || isChallenge(project)); // which they aren't doing
    Selection place;
    if ((drawn.tasks.empty() && !isNewByStep) || finishesPlan(patch)
        || (!asked.plan.empty() && !isGivenUp && !isOthers
            && (isForOwnPlan || m_owners.ownerOf(drawn, {*asked.selection}, author)))) {
        const auto changed =
            project && !isGivenUp ? patchedSince(asked.plan, steps, patch, now) : std::nullopt;
        if (!changed) return {};
        if (isChallenge(project) && !hasRoomFor(*changed, steps))
            return {.place = asked.selection, .hadNoRoom = true};
        changePlan(project->id, *changed);
        place = *asked.selection;
    } else {
        PlanItems plan = patchedItems({}, patch, {}, now);
        if (plan.empty()) return {}; // as above
        place = startPlan(asked, title.isEmpty() && !asked.selection ? turn.firstTitle : title,
            std::move(plan), turn.isTyped);
    }
    if (atWork.is(place.projectID)) m_services.bar.presentPlan();
    return {.place = place, .hasChangedPlan = true};
}

std::vector<Selection> CompanionProjects::placesOfTalk() const
{
    auto places = m_recorder.placesOfSession();
    if (const auto here = m_services.memory.atWork.selection())
        places.insert(places.begin(), *here);
    // The model is told of the active challenge in every talk.
    if (const auto& challenge = m_services.memory.challenges.activeChallenge())
        if (const auto project = m_services.memory.projects.activeProjectFrom(
                QuillfernProjectSourceType::ChallengeTemplate, challenge->challengeID);
            project && project->activeSessionID)
            places.push_back({project->id, *project->activeSessionID});
    return places;
}

void CompanionProjects::showPlan(const GeminiLiveTodoPlan& plan, News news)
{
    const auto& atWork = m_services.memory.atWork;
    const auto places = placesOfTalk();
    if (const auto place = m_owners.ownerOf(plan, places, Author::LiveModel)) {
        if (!atWork.is(place->projectID)) goOnIn(*place);
        if (!atWork.plan() && !m_owners.wasLeftInThisTalk(place->projectID))
            takeUpChallenge(Paused::Resume);
        PlanItems steps = planOf(place->projectID);
        if (isChallenge(atWork.project()))
            steps = stepsMeantBy(
                plan.tasks, m_services.memory.projects.planItemsForProject(place->projectID));
        else if (news == News::PlansAndSteps)
            steps = withAddedSteps(std::move(steps), plan, m_services.clock.now());
        changePlan(place->projectID, withProgress(std::move(steps), plan));
    } else {
        // Models repeat the list of what is gone, too.
        const bool isDeleted = !atWork.project() && areStepsOf(m_deletedPlan, plan.tasks);
        if (news == News::None || isDeleted || m_owners.isJustGivenUp(plan, places)) return;
        startPlan(atWork.place(), plan.titleText,
            itemsOf(plan.tasks, plan.titleText, m_services.clock.now()));
    }
    if (const auto& shown = atWork.plan())
        m_services.memory.workingContext.notePlan(shown->titleText);
    m_services.bar.presentPlan();
}

std::optional<GeminiLiveTodoPlan> CompanionProjects::tickElsewhere(const GeminiLiveTodoPlan& shown)
{
    const auto& memory = m_services.memory;
    auto places = placesOfTalk();
    for (const EarlierWork& one : earlierWork(memory.projects, memory.challenges, places))
        if (one.isShownAs(shown)) places.push_back(one.place);
    const auto place = m_owners.ownerOf(shown, places, Author::LiveModel);
    if (!place || memory.atWork.is(place->projectID)) return std::nullopt;
    const auto items = [&] { return memory.projects.planItemsForProject(place->projectID); };
    const PlanItems steps = stepsMeantBy(shown.tasks, items());
    const PlanItems ticked = withProgress(steps, shown);
    const auto doneCount = [](const PlanItems& steps) {
        return std::ranges::count_if(steps, isComplete, &Item::status);
    };
    if (doneCount(ticked) <= doneCount(steps)) return std::nullopt;
    changePlan(place->projectID, ticked);
    return visiblePlan(*memory.projects.project(place->projectID), items());
}

Selection CompanionProjects::startPlan(
    const WorkPlace& asked, const QString& title, PlanItems plan, bool isTyped)
{
    if (const auto project = projectAt(asked); project && planOf(project->id).empty()) {
        m_recorder.nameIfUntitled(*asked.selection, title, m_services.clock.now());
        replacePlan(project->id, std::move(plan));
        return *asked.selection;
    }
    const bool isWanted = isStillAt(asked);
    const auto added = insertProject(
        {.title = title, .sourceType = QuillfernProjectSourceType::Generated}, std::move(plan));
    if (isWanted) goOnIn(added, isTyped);
    return added;
}

GeminiLiveTodoPlan CompanionProjects::goBackIfMeant(const GeminiLiveTodoPlan& shown)
{
    const auto& memory = m_services.memory;
    const auto& project = memory.atWork.project(); // a guide may be begun each week
    if (project && project->sourceType == QuillfernProjectSourceType::GuidedTemplate
        && planOf(project->id).empty())
        return shown;
    auto places = m_recorder.placesOfSession();
    if (const auto here = memory.atWork.selection()) places.push_back(*here);
    const auto work = earlierWork(memory.projects, memory.challenges, places);
    for (const EarlierWork& one : work)
        if (one.isShownAs(shown)) places.push_back(one.place);
    const auto owner = m_owners.ownerOf(shown, places, Author::LiveModel);
    const auto earlier = std::ranges::find(work, owner, &EarlierWork::place);
    if (earlier == work.end()) return shown; // it is this talk's own, or new
    goOnIn(earlier->place);
    // Models forget ticks. None of them was wrong.
    return std::ranges::any_of(shown.tasks, isComplete, &GeminiLiveTodoTask::status)
        ? shown
        : *earlier->plan;
}

void CompanionProjects::goToPlan(const QString& title)
{
    const auto place = m_owners.placeOfPlan(title);
    if (!place || m_services.memory.atWork.is(place->projectID)) return;
    goOnIn(*place);
    takeUpChallenge(Paused::Resume);
    m_services.bar.presentPlan();
}

std::optional<QString> CompanionProjects::objectionToPlan(const QString& title) const
{
    const QStringList titles = m_owners.planTitles();
    if (titles.isEmpty() || m_owners.placeOfPlan(title)) return std::nullopt;
    return "No plan has this title, and nothing was changed. Call this again with one of these "
           "titles, or with \"create\" as planAction for a new plan: \""
        + titles.join("\", \"") + "\".";
}

// Without a new connection.
void CompanionProjects::goOnIn(const Selection& selection, bool isTyped)
{
    m_services.memory.projects.selectProject(selection.projectID, selection.sessionID);
    if (!m_services.memory.atWork.isInSession()) return;
    m_services.memory.atWork.moveSession(selection);
    if (m_recorder.goOnInProjectAtWork()) onProjectLeftEmpty();
    if (!isTyped) m_recorder.noteRequest();
    m_services.bar.change(leaveFormerProject);
}

void CompanionProjects::takeUpChallenge(Paused paused)
{
    const auto& project = m_services.memory.atWork.project();
    const auto challenge = project ? m_owners.challengeOf(project->id) : std::nullopt;
    if (!challenge || !isCurrentWork(challenge->status)) return;
    if (challenge->status == ChallengeStatus::Active || paused == Paused::Resume)
        m_services.memory.challenges.startChallenge(*challenge);
}

// Items

PlanItems CompanionProjects::planOf(QUuid projectID) const
{
    return stepsAtWork(m_services.memory.projects.planItemsForProject(projectID));
}

void CompanionProjects::changePlan(QUuid projectID, const PlanItems& steps)
{
    const PlanItems before = planOf(projectID);
    if (steps == before) return;
    const auto project = m_services.memory.projects.project(projectID);
    PlanItems plan = m_services.memory.projects.planItemsForProject(projectID);
    if (isChallenge(project)) { // its record tells how far it is, and the project follows
        auto& challenges = m_services.memory.challenges;
        const auto challenge = challenges.record(*project->sourceSlug);
        if (!challenge) return;
        const auto progress = challengeProgress(
            *challenge, plan, (steps.empty() ? before : steps).front().parentID, steps);
        if (progress != ChallengeProgressUpdate{.challengeID = challenge->id})
            challenges.updateProgressOf(challenge->id, progress);
        return;
    }

    // What isn't at work stays as it is.
    const auto isAtWork = [&](const Item& item) {
        return std::ranges::find(before, item.id, &Item::id) != before.end();
    };
    const auto place = std::ranges::find_if(plan, isAtWork) - plan.begin();
    std::erase_if(plan, isAtWork);
    plan.insert(plan.begin() + place, steps.begin(), steps.end());
    replacePlan(projectID, std::move(plan));
}

void CompanionProjects::replacePlan(QUuid projectID, PlanItems plan)
{
    auto& store = m_services.memory.projects;
    const auto previous = store.planItemsForProject(projectID);
    for (std::size_t at = 0; at < plan.size(); ++at) plan[at].sortOrder = qint64(at);
    const auto updated =
        replacePlanItems(store, std::move(plan), projectID, m_services.clock.now());
    storePlan(projectID, previous, updated);
    // Who has a plan isn't asked again what it is to be for, not even after a new connection.
    const auto project = store.project(projectID);
    if (!updated.empty() && project && withoutWelcome(project->context) != project->context)
        changeContext(projectID, withoutWelcome);
}

void CompanionProjects::storePlan(
    QUuid projectID, const PlanItems& previous, const PlanItems& updated)
{
    recordPlanUpdate(projectID, previous);
    m_services.storage.startProjectPlanSync(projectID, updated);
}

void CompanionProjects::recordPlanUpdate(QUuid projectID, const PlanItems& previous)
{
    auto& store = m_services.memory.projects;
    const auto here = m_services.memory.atWork.selection(); // the user may look at an older session
    const auto message = ::recordPlanUpdate(store, projectID, previous,
        store.planItemsForProject(projectID), m_services.clock.now(),
        here && here->projectID == projectID ? std::optional(here->sessionID) : std::nullopt);
    if (message)
        m_services.storage.syncProjectMessages(message->projectID, message->sessionID, {*message});
}
