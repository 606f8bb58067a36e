#include "PlanOwners.h"

#include "base/Text.h"
#include "memory/LooseComparison.h"

#include <ranges>

using Item = QuillfernProjectPlanItem;
using Selection = QuillfernProjectSelection;

template <typename Step>
static QString textOf(QString title, const std::vector<Step>& steps, QString Step::* label)
{
    for (const Step& step : steps) title += ' ' + step.*label;
    return title;
}

std::optional<Selection> PlanOwners::ownerOf(
    const GeminiLiveTodoPlan& plan, std::vector<Selection> places, Author author) const
{
    std::erase_if(places, [&](const Selection& place) { return !mayOwn(place, plan, author); });
    // Is one of them named? If none is, which ones are alike?
    const auto isNamed = [&](const Selection& place) {
        return isTelling(plan.titleText) && isTitleOf(place.projectID, plan.titleText);
    };
    const bool isOneNamed = std::ranges::any_of(places, isNamed);
    std::erase_if(places, [&](const Selection& place) {
        return isOneNamed ? !isNamed(place) : !isAlike(place, plan, author);
    });
    // This week's plan may be called as last week's, so the steps go first. Those of the next
    // client may differ in a name alone.
    const auto likeness = [&](const Selection& place) {
        const PlanItems own = planMeantBy(plan.tasks, place.projectID);
        return std::tuple(areStepsOf(own, plan.tasks) ? knownSteps(own, plan.tasks) : 0,
            isCalled(place.projectID, plan.titleText),
            sharedWords(textOf(plan.titleText, plan.tasks, &GeminiLiveTodoTask::labelText),
                textOf(m_memory.projects.project(place.projectID)->title + ' '
                        + planTitle(own).value_or(QString()),
                    own, &Item::title)));
    };
    const auto owner = std::ranges::max_element(places, {}, likeness);
    return owner == places.end() ? std::nullopt : std::optional(*owner);
}

std::vector<QuillfernProject> PlanOwners::projectsWithPlan() const
{
    const auto& store = m_memory.projects;
    auto projects = store.activeProjects();
    std::erase_if(projects, [&](const QuillfernProject& project) {
        return !project.activeSessionID || store.planItemsForProject(project.id).empty()
            || isGivenUp(project.id);
    });
    return projects;
}

std::optional<QString> PlanOwners::planTitleOf(QUuid projectID) const
{
    return planTitle(stepsAtWork(m_memory.projects.planItemsForProject(projectID)));
}

QStringList PlanOwners::planTitles() const
{
    QStringList titles;
    for (const QuillfernProject& project : projectsWithPlan())
        titles += planName(planTitleOf(project.id), project);
    titles.removeDuplicates();
    return titles.first(std::min<qsizetype>(titles.size(), 20));
}

std::optional<Selection> PlanOwners::placeOfPlan(const QString& title) const
{
    const auto& store = m_memory.projects;
    // The one that is called "Current plan" on the bar
    if (!isTelling(title))
        return m_memory.atWork.plan() ? m_memory.atWork.selection() : std::nullopt;
    auto named = projectsWithPlan();
    std::erase_if(
        named, [&](const QuillfernProject& project) { return !isTitleOf(project.id, title); });
    const auto meant = std::ranges::max_element(named, {}, [&](const QuillfernProject& project) {
        const PlanItems steps = stepsAtWork(store.planItemsForProject(project.id));
        const bool isFinished = std::ranges::all_of(steps, isComplete, &Item::status);
        return std::tuple(isCalled(project.id, title), m_memory.atWork.is(project.id), !isFinished);
    });
    if (meant == named.end()) return std::nullopt;
    return Selection{meant->id, *meant->activeSessionID};
}

bool PlanOwners::isCalled(QUuid projectID, const QString& title) const
{
    const auto asTold = [](const QString& text) {
        return firstCharacters(text, GeminiLiveTodoPlan::titleLength).toLower();
    };
    const auto own = planTitleOf(projectID);
    return asTold(m_memory.projects.project(projectID)->title) == asTold(title)
        || (own && asTold(*own) == asTold(title));
}

bool PlanOwners::keepsTitle(QUuid projectID, const QString& title) const
{
    return !isTelling(title) || isTitleOf(projectID, title);
}

bool PlanOwners::isJustGivenUp(
    const GeminiLiveTodoPlan& plan, const std::vector<Selection>& places) const
{
    return std::ranges::any_of(places, [&](const Selection& place) {
        return isGivenUp(place.projectID) && wasLeftInThisTalk(place.projectID)
            && areStepsOf(planMeantBy(plan.tasks, place.projectID), plan.tasks);
    });
}

bool PlanOwners::mayOwn(const Selection& place, const GeminiLiveTodoPlan& plan, Author author) const
{
    const auto project = m_memory.projects.activeProject(place.projectID);
    if (!project || isGivenUp(place.projectID)) return false;
    const PlanItems own = planMeantBy(plan.tasks, place.projectID);
    if (own.empty()) return false;
    const PlanSteps seen = stepsToCompare(plan.tasks, *project, own);
    // The next client's plan may differ in a name alone.
    if (author == Author::PlannerOfNewPlan)
        return std::ranges::equal(seen, plan.tasks, isSameTitle, &GeminiLiveTodoTask::labelText,
            &GeminiLiveTodoTask::labelText);
    if (std::ranges::equal(seen, plan.tasks, isSameStep)) return true;
    // A finished plan begins anew only as a whole. But one step may not have been done after all.
    if (!isUnderWay(plan.tasks) && std::ranges::all_of(own, isComplete, &Item::status))
        return plan.tasks.size() == 1 && areStepsOf(own, plan.tasks);
    // The live model takes no steps away. A planner does, which has to show that it knows the plan.
    return author == Author::LiveModel || !leavesOutOpenSteps(own, plan.tasks)
        || (isUnderWay(plan.tasks) && isTitleOf(place.projectID, plan.titleText)
            && areStepsOf(own, plan.tasks));
}

bool PlanOwners::isAlike(
    const Selection& place, const GeminiLiveTodoPlan& plan, Author author) const
{
    const auto project = *m_memory.projects.project(place.projectID);
    const auto& challenge = m_memory.challenges.activeChallenge();
    if (author == Author::LiveModel && m_memory.atWork.is(place.projectID) && challenge
        && challengeOf(place.projectID) && challenge->challengeID == project.sourceSlug
        && planBelongsToChallenge(plan, *challenge))
        return true;

    const PlanItems own = planMeantBy(plan.tasks, place.projectID);
    const PlanSteps seen = stepsToCompare(plan.tasks, project, own);
    // Models word a title anew each time. But a plan that is new has not been worked on.
    const bool mayBeNew = isTelling(plan.titleText)
        && isTelling(planTitle(own).value_or(project.title)) && !isUnderWay(plan.tasks);
    if (!mayBeNew) return isSameList(seen, plan.tasks) || areStepsOf(own, plan.tasks);
    const PlanSteps left = openSteps(seen);
    if (left.empty()) // a guide is begun each week
        return project.sourceType == QuillfernProjectSourceType::GuidedTemplate
            && isSameList(seen, plan.tasks);
    // The first one may just have been finished.
    return author == Author::LiveModel
        && (isSameList(left, plan.tasks)
            || std::ranges::equal(left | std::views::drop(1), plan.tasks, isSameStep)
            || goesOnWith(seen, plan));
}

PlanItems PlanOwners::planMeantBy(const PlanSteps& list, QUuid projectID) const
{
    const auto& store = m_memory.projects;
    if (challengeOf(projectID)) {
        PlanItems meant = stepsMeantBy(list, store.planItemsForProject(projectID));
        if (std::ranges::any_of(meant, isComplete, &Item::status)) return meant;
    }
    return stepsAtWork(store.planItemsForProject(projectID));
}

bool PlanOwners::isTitleOf(QUuid projectID, const QString& title) const
{
    QStringList known{m_memory.projects.project(projectID)->title};
    const auto own = planTitleOf(projectID);
    if (isTelling(own)) known += *own;
    if (const auto former = m_formerTitles.find(projectID); former != m_formerTitles.end())
        known += former->second;
    return std::ranges::any_of(known, [&](const QString& one) {
        return isSameTitle(one, title)
            || isSameTitle(firstCharacters(one, GeminiLiveTodoPlan::titleLength), title);
    });
}

std::optional<ChallengeRecord> PlanOwners::challengeOf(QUuid projectID) const
{
    const auto project = m_memory.projects.project(projectID);
    return project && project->sourceType == QuillfernProjectSourceType::ChallengeTemplate
        ? m_memory.challenges.record(project->sourceSlug.value_or(QString()))
        : std::nullopt;
}

bool PlanOwners::isGivenUp(QUuid projectID) const
{
    const auto challenge = challengeOf(projectID);
    return challenge
        && (challenge->status == ChallengeStatus::Archived
            || challenge->status == ChallengeStatus::Abandoned);
}

bool PlanOwners::wasLeftInThisTalk(QUuid projectID) const
{
    const auto challenge = challengeOf(projectID);
    const auto start = m_memory.atWork.startOfTalk();
    if (!challenge || !start) return false;
    return (isGivenUp(projectID) ? challenge->updatedAt : challenge->pausedAt) >= start;
}
