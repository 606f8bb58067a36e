#include "EarlierWork.h"

#include "ProjectContext.h"
#include "ProjectTitles.h"
#include "base/Text.h"
#include "memory/LooseComparison.h"

namespace {

constexpr qsizetype promptLength = 1800; // characters

QString shortTitle(const QString& title)
{
    return firstCharacters(title, GeminiLiveTodoPlan::titleLength);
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
    if (!plan) return false;
    PlanSteps left = plan->tasks;
    std::erase_if(left, [](const auto& step) { return isComplete(step.status); });
    const StepMatches matches = matchedSteps(plan->tasks, list.tasks);
    const auto current = std::ranges::find(matches, currentStep(list)) - matches.begin();
    const bool beginsAnew = currentStep(list) && current < std::ssize(matches)
        && isComplete(plan->tasks[current].status);
    // A new plan has no ticks, and may be called as the old one was.
    const bool isUnderWay =
        std::ranges::any_of(list.tasks, isComplete, &GeminiLiveTodoTask::status);
    const bool hasTitle = isSameTitle(plan->titleText, list.titleText)
        || isSameTitle(shortTitle(project.title), list.titleText);
    if (!isUnderWay
        && (left.empty() || beginsAnew || (!hasTitle && !goesOnWith(plan->tasks, list))))
        return false;

    // It may bring new steps beside all the old ones, or tell one of those left in other words.
    const auto known = std::ssize(matches) - std::ranges::count(matches, nullptr);
    const auto others = std::ssize(list.tasks) - known;
    const bool hasSteps = known == std::ssize(matches)
        || (!left.empty() && (others == 0 || (others == 1 && known > 1)));
    return (isUnderWay && hasTitle && hasSteps) || isSameList(plan->tasks, list.tasks)
        || isSameList(left, list.tasks);
}

std::vector<EarlierWork> earlierWork(const QuillfernProjectStore& store,
    const ChallengeMilestoneManager& challenges,
    const std::vector<QuillfernProjectSelection>& places)
{
    std::vector<EarlierWork> work;
    for (const QuillfernProject& other : store.activeProjects()) { // the latest first
        auto plan = visiblePlan(other, store.planItemsForProject(other.id));
        if (!other.activeSessionID || isOver(other, challenges)
            || std::ranges::count(places, other.id, &QuillfernProjectSelection::projectID)
            || (!plan && (workingSummary(other).isEmpty() || !work.empty())))
            continue;
        if (plan) plan->titleText = shortTitle(plan->titleText);
        work.push_back({{other.id, *other.activeSessionID}, other, plan});
        if (plan) break;
    }
    return work;
}

QString earlierWorkText(const std::vector<EarlierWork>& work)
{
    if (work.empty()) return {};
    QString text = "This project is new. What the user worked on before it is past work: speak of "
                   "it only when they do.";
    QString planText;
    if (const auto& plan = work.back().plan)
        planText = "\n\nWhen they go back to that, first show its plan as it is with "
                   "update_live_todo_plan: then the app goes on in that project.\n\n"
            + outlineOf(*plan);

    QStringList headings;
    for (const EarlierWork& one : work)
        headings += fillFormat("\n\nThey worked on \"%@\", last on %@. Working summary: ",
            {shortTitle(one.project.title),
                one.project.updatedAt.toLocalTime().date().toString(Qt::ISODate)});
    auto room = promptLength - characterCount(text + headings.join("") + planText);
    for (auto left = std::ssize(work); left > 0; --left) {
        const QString summary = workingSummary(work[work.size() - left].project, room / left);
        room -= characterCount(summary);
        text += headings[work.size() - left] + (summary.isEmpty() ? "None." : summary);
    }
    return text + planText;
}
