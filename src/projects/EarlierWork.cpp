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
    // A new plan has no ticks, and may be called as the old one was.
    const bool isUnderWay =
        std::ranges::any_of(list.tasks, isComplete, &GeminiLiveTodoTask::status);
    const bool hasTitle = isSameTitle(plan->titleText, list.titleText);
    if (!isUnderWay && (left.empty() || (!hasTitle && !goesOnWith(plan->tasks, list))))
        return false;
    const bool hasMoreSteps = isUnderWay && hasTitle
        && !std::ranges::count(matchedSteps(plan->tasks, list.tasks), nullptr);
    return hasMoreSteps || isSameList(plan->tasks, list.tasks) || isSameList(left, list.tasks);
}

std::vector<EarlierWork> earlierWork(const QuillfernProjectStore& store,
    const ChallengeMilestoneManager& challenges,
    const std::vector<QuillfernProjectSelection>& places)
{
    std::vector<EarlierWork> work;
    for (const QuillfernProject& other : store.activeProjects()) { // the latest first
        auto plan = visiblePlan(other, store.planItemsForProject(other.id));
        const QString summary = workingSummary(other);
        if (!other.activeSessionID || isOver(other, challenges)
            || std::ranges::count(places, other.id, &QuillfernProjectSelection::projectID)
            || (!plan && (summary.isEmpty() || !work.empty())))
            continue;
        if (plan) plan->titleText = shortTitle(plan->titleText);
        work.push_back({{other.id, *other.activeSessionID}, shortTitle(other.title),
            other.updatedAt.toLocalTime().date(), summary, plan});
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
            {one.title, one.day.toString(Qt::ISODate)});
    const auto room = promptLength - characterCount(text + headings.join("") + planText);
    for (std::size_t at = 0; at < work.size(); ++at)
        text += headings[qsizetype(at)]
            + (work[at].summary.isEmpty()
                    ? "None."
                    : firstCharacters(work[at].summary, room / qsizetype(work.size())));
    return text + planText;
}
