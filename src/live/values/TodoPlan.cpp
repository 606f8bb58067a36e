#include "TodoPlan.h"

#include "LenientValues.h"
#include "base/Localized.h"

#include <QStringList>

namespace {

// Some models use the words of other programs' tools.
GeminiLiveTodoTaskStatus statusNamed(const QString& name)
{
    if (name == "completed") return GeminiLiveTodoTaskStatus::Done;
    if (name == "in_progress") return GeminiLiveTodoTaskStatus::Active;
    return valueNamed<GeminiLiveTodoTaskStatus>(name).value_or(GeminiLiveTodoTaskStatus::Pending);
}

// Some models send a long plan whole. Then the newest ticks are those before the next open task.
void keepNewest(std::vector<GeminiLiveTodoTask>& tasks, const std::optional<QString>& activeTaskID)
{
    constexpr std::size_t most = GeminiLiveTodoPlan::mostTasks;
    const auto isOpen = [](const GeminiLiveTodoTask& task) { return !isComplete(task.status); };
    const auto isNext = [&](const GeminiLiveTodoTask& task) {
        return isOpen(task)
            && (task.id == activeTaskID || task.status == GeminiLiveTodoTaskStatus::Active);
    };
    auto next = std::ranges::find_if(tasks, isNext);
    if (next == tasks.end()) next = std::ranges::find_if(tasks, isOpen);
    const std::size_t end = std::min(tasks.size(), std::size_t(next - tasks.begin()) + 1);
    tasks.erase(tasks.begin(), tasks.begin() + std::ptrdiff_t(end - std::min(end, most)));
    tasks.resize(std::min(tasks.size(), most));
}

// Models forget ids and statuses. A task needs only its label; the others get usable values.
std::vector<GeminiLiveTodoTask> readTasks(const Json& arguments)
{
    std::vector<GeminiLiveTodoTask> tasks;
    const auto isTaken = [&tasks](const QString& id) {
        return std::ranges::find(tasks, id, &GeminiLiveTodoTask::id) != tasks.end();
    };
    for (const Json& entry : objectList(arguments, "tasks")) {
        const auto label = singleLineText(entry, {"labelText", "label"}, 120);
        if (!label) continue;
        const QString id = singleLineText(entry, "id", 64).value_or(QString());
        const QString status = singleLineText(entry, "status", 16).value_or(QString()).toLower();
        tasks.push_back({isTaken(id) ? QString() : id, *label,
            singleLineText(entry, {"detailText", "detail"}, 700), statusNamed(status)});
    }
    // Only now are all ids known that the model itself uses.
    int number = 0;
    for (GeminiLiveTodoTask& task : tasks)
        while (task.id.isEmpty())
            if (const QString id = "step-" + QString::number(++number); !isTaken(id)) task.id = id;
    keepNewest(tasks, singleLineText(arguments, "activeTaskID", 64));
    return tasks;
}

} // namespace

QString GeminiLiveTodoPlan::summaryText() const
{
    QStringList lines = {titleText};
    for (const GeminiLiveTodoTask& task : tasks) {
        QString line = QString::number(lines.size()) + ". id=" + task.id + " ["
            + nameOf(task.status) + (task.id == activeTaskID ? " current] " : "] ")
            + task.labelText;
        if (task.detailText) line += " - " + *task.detailText;
        lines += line;
    }
    return lines.join('\n');
}

bool GeminiLiveTodoPlan::hasOpenTask() const
{
    return std::ranges::any_of(tasks, [](const auto& task) { return !isComplete(task.status); });
}

std::optional<GeminiLiveTodoPlanDirective> GeminiLiveTodoPlanDirective::fromArguments(
    const Json& arguments)
{
    if (lenientBoolean(arguments, "hidePlan", FlagWords::Everyday).value_or(false))
        return GeminiLiveTodoPlanDirective{.plan = {}, .shouldHidePlan = true};
    GeminiLiveTodoPlan plan{
        .titleText = singleLineText(arguments, "titleText", GeminiLiveTodoPlan::titleLength)
            .value_or(localized("Current plan")),
        .activeTaskID = singleLineText(arguments, "activeTaskID", 64),
        .tasks = readTasks(arguments)};
    if (plan.tasks.empty()) return std::nullopt;
    return GeminiLiveTodoPlanDirective{.plan = std::move(plan), .shouldHidePlan = false};
}
