#include "PlanText.h"

#include "Topics.h"

#include <QRegularExpression>

PlanText PlanText::in(const QString& text)
{
    static const QRegularExpression taskLine(
        "^(\\d+)\\. (?:id=(.+?) )?\\[(\\w+)(?: current)?\\] (.+?)(?: - .*)?$");
    static const QRegularExpression beforeTitle("^Active plan v\\d+: ");
    PlanText plan;
    QString previousLine;
    for (const QString& line : text.split('\n')) {
        if (const auto match = taskLine.match(line); match.hasMatch()) {
            if (match.captured(1) == "1") plan = {.title = previousLine.remove(beforeTitle)};
            const QString label = match.captured(4);
            const QString id = match.captured(2);
            plan.tasks.push_back({id.isEmpty() ? stepID(label) : id, label, match.captured(3)});
        }
        previousLine = line;
    }
    return plan;
}

QStringList PlanText::labelsWith(const QString& status) const
{
    QStringList labels;
    for (const Task& task : tasks)
        if (task.status == status) labels += task.label;
    return labels;
}

PlanText::Task* PlanText::current()
{
    for (const char* status : {"active", "pending"})
        if (const auto task = std::ranges::find(tasks, status, &Task::status); task != tasks.end())
            return &*task;
    return nullptr;
}

void PlanText::finishCurrent()
{
    if (Task* task = current()) task->status = "done";
    if (Task* task = current()) task->status = "active";
}

Json PlanText::toolArguments()
{
    Json list = Json::array();
    for (const Task& task : tasks)
        list.push_back({{"id", toJson(task.id)}, {"labelText", toJson(task.label)},
            {"status", toJson(task.status)}});
    Json arguments{{"titleText", toJson(title)}, {"tasks", list}};
    if (const Task* task = current()) arguments["activeTaskID"] = toJson(task->id);
    return arguments;
}
