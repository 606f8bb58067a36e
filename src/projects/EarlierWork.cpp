#include "EarlierWork.h"

#include "ProjectContext.h"
#include "ProjectTitles.h"
#include "base/Text.h"
#include "memory/LooseComparison.h"

#include <ranges>

namespace {

constexpr int mostPlans = 6; // that are told, and as many in short
constexpr qsizetype lengthOfPlan = 1800; // characters, with what is told of its project

QString shortTitle(const QString& title)
{
    return firstCharacters(title, GeminiLiveTodoPlan::titleLength);
}

QString howToGoBack(const std::vector<EarlierWork>& work)
{
    QStringList others;
    for (const EarlierWork& one : work)
        if (one.isToldInShort) others += planName(one.plan->titleText, one.project);
    return " When they go back to a plan, first show it as it is with update_live_todo_plan: then "
           "the app goes on in its project, and answers with what is noted there."
        + (others.isEmpty()
                ? QString()
                : " Of other open plans you know only the titles: \"" + others.join("\", \"")
                    + "\". To see or change one, call draft_or_update_plan with its title as plan.");
}

// Its details would take more room than all the rest.
QString outlineOf(const GeminiLiveTodoPlan& plan)
{
    QStringList lines{plan.titleText};
    for (const GeminiLiveTodoTask& task : plan.tasks)
        lines += QString::number(lines.size()) + ". [" + nameOf(task.status)
            + (task.id == plan.activeTaskID ? " current] " : "] ") + task.labelText;
    return lines.join('\n');
}

QString headingOf(const EarlierWork& work)
{
    return fillFormat("\n\nThey worked on \"%@\", last on %@.",
        {shortTitle(work.project.title),
            work.project.updatedAt.toLocalTime().date().toString(Qt::ISODate)});
}

// Whether a list with ticks is a plan. It may bring new steps beside all the old ones. Or it may
// leave steps out or tell one in other words, but then what was done and is open again is new.
bool hasStepsOf(const PlanSteps& plan, const PlanSteps& list)
{
    StepMatches matches = matchedSteps(plan, list);
    auto missing = std::ranges::count(matches, nullptr);
    if (missing == 0) return true;
    const auto gap = std::ranges::find(matches, nullptr) - matches.begin();
    if (missing == 1 && plan.size() == list.size() && list.size() > 2
        && !std::ranges::count(matches, &list[gap])) {
        matches[gap] = &list[gap];
        missing = 0;
    }
    return std::ssize(plan) - missing == std::ssize(list)
        && std::ranges::equal(plan, matches, [](const auto& known, const auto* step) {
               return !step || !isComplete(known.status) || isComplete(step->status);
           });
}

bool isOver(const QuillfernProject& project, const ChallengeMilestoneManager& challenges)
{
    if (project.sourceType != QuillfernProjectSourceType::ChallengeTemplate) return false;
    const auto record = challenges.record(project.sourceSlug.value_or(QString()));
    return !record || !isCurrentWork(record->status);
}

}

bool isUntouched(const QuillfernProjectStore& store, QUuid projectID)
{
    const auto project = store.activeProject(projectID);
    const auto isOfProject = [&](const auto& record) { return record.projectID == projectID; };
    return project && project->title == defaultProjectTitle() && project->context.empty()
        && std::ranges::none_of(store.messages(), isOfProject)
        && std::ranges::none_of(store.planItems(), isOfProject);
}

bool EarlierWork::isShownAs(const GeminiLiveTodoPlan& list) const
{
    if (!plan || isToldInShort) return false;
    const PlanSteps left = openSteps(plan->tasks);
    const bool hasTitle = isSameTitle(plan->titleText, list.titleText);
    const bool isWhole = isSameList(plan->tasks, list.tasks);
    const bool isWhatIsLeft = isSameList(left, list.tasks)
        // The first one may just have been finished.
        || (hasTitle && std::ranges::equal(left | std::views::drop(1), list.tasks, isSameStep));
    if (isUnderWay(list.tasks)) {
        const bool isNamed = hasTitle || isSameTitle(shortTitle(project.title), list.titleText);
        return isWhole || isWhatIsLeft || (isNamed && hasStepsOf(plan->tasks, list.tasks));
    }

    // Without ticks it may be a new plan that is called as the old one was.
    if (left.empty()) return false;
    if (goesOnWith(plan->tasks, list)) return true;
    if (!hasTitle)
        return eitherHasWordsOf(plan->titleText, list.titleText)
            && std::ranges::equal(left, list.tasks, {}, &GeminiLiveTodoTask::labelText,
                &GeminiLiveTodoTask::labelText);
    // A routine begins anew at its first step.
    const bool beginsAnew = currentStep(list) == &list.tasks.front()
        && isComplete(plan->tasks.front().status)
        && project.sourceType != QuillfernProjectSourceType::ChallengeTemplate;
    return isWhatIsLeft || (isWhole && !beginsAnew);
}

std::vector<EarlierWork> earlierWork(const QuillfernProjectStore& store,
    const ChallengeMilestoneManager& challenges,
    const std::vector<QuillfernProjectSelection>& places)
{
    std::vector<EarlierWork> work;
    int openCount = 0;
    for (const QuillfernProject& other : store.activeProjects()) { // the latest first
        auto plan = visiblePlan(other, store.planItemsForProject(other.id));
        if (!other.activeSessionID || isOver(other, challenges)
            || std::ranges::count(places, other.id, &QuillfernProjectSelection::projectID)
            || (!plan && (workingSummary(other).isEmpty() || !work.empty())))
            continue;
        if (plan) plan->titleText = shortTitle(plan->titleText);
        work.push_back({{other.id, *other.activeSessionID}, other, plan});
        openCount += plan && plan->hasOpenTask();
        if (openCount == 2 * mostPlans) break;
    }
    std::ranges::stable_partition(
        work, [](const EarlierWork& one) { return !one.plan || one.plan->hasOpenTask(); });
    int planCount = 0;
    for (EarlierWork& one : work) one.isToldInShort = one.plan && ++planCount > mostPlans;
    std::erase_if(
        work, [](const EarlierWork& one) { return one.isToldInShort && !one.plan->hasOpenTask(); });
    return work;
}

QString earlierWorkText(std::vector<EarlierWork> work)
{
    if (work.empty()) return {};
    const QString wayBack = howToGoBack(work);
    std::erase_if(work, &EarlierWork::isToldInShort);
    QString text = "This project is new. What the user worked on before it is past work: speak of "
                   "it only when they do.";
    const auto planCount =
        std::ranges::count_if(work, [](const EarlierWork& one) { return one.plan.has_value(); });
    if (planCount) text += wayBack;

    QStringList headings, plans;
    for (const EarlierWork& one : work) {
        headings += headingOf(one) + " Working summary: ";
        plans += one.plan ? "\n\n" + outlineOf(*one.plan) : QString();
    }
    auto room = lengthOfPlan * std::max<qsizetype>(planCount, 1)
        - characterCount(text + headings.join("") + plans.join(""));
    for (std::size_t at = 0; at < work.size(); ++at) {
        const QString summary =
            workingSummary(work[at].project, room / qsizetype(work.size() - at));
        room -= characterCount(summary);
        text += headings[at] + (summary.isEmpty() ? "None." : summary) + plans[at];
    }
    return text;
}

QString otherPlansText(std::vector<EarlierWork> work)
{
    const QString wayBack = howToGoBack(work);
    std::erase_if(work, &EarlierWork::isToldInShort);
    QString plans;
    for (const EarlierWork& one : work)
        if (one.plan) plans += headingOf(one) + "\n\n" + outlineOf(*one.plan);
    if (plans.isEmpty()) return {};
    return "The user has other plans, too: speak of them only when they do." + wayBack + plans;
}
