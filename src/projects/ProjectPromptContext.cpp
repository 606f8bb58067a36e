#include "ProjectPromptContext.h"

#include "PlanSteps.h"
#include "base/Text.h"

#include <ranges>

namespace {

// What blocked then may be over, and what came next is done, perhaps in another session.
void dropOlderSummaries(std::vector<QuillfernProjectMessage>& messages,
    const std::vector<QuillfernProjectSession>& sessions)
{
    std::optional<QUuid> last;
    for (const auto& message : messages)
        if (message.kind == QuillfernProjectMessageKind::SessionSummary
            && std::ranges::none_of(sessions, [&message](const auto& session) {
                   return session.id != message.sessionID
                       && session.lastActivityAt > message.createdAt;
               }))
            last = message.id;
    std::erase_if(messages, [&](const QuillfernProjectMessage& message) {
        return message.kind == QuillfernProjectMessageKind::SessionSummary && message.id != last;
    });
}

// The oldest messages get their room first.
QStringList messageLines(const std::vector<QuillfernProjectMessage>& messages)
{
    constexpr std::size_t messageLimit = 8;
    constexpr qsizetype textLimit = 800;
    qsizetype budget = 4000;
    QStringList lines;
    const auto older = messages.size() - std::min(messages.size(), messageLimit);
    for (const auto& message : messages | std::views::drop(older)) {
        const QString prefix = nameOf(message.role) + ": ";
        const qsizetype room = std::min(budget - prefix.size(), textLimit);
        if (room < 1) break;
        const QString text = firstCharacters(message.wholeText(), room);
        lines.append(prefix + text);
        budget -= prefix.size() + characterCount(text);
    }
    return lines;
}

QString planLine(GeminiLiveTodoTaskStatus status, const QString& title)
{
    return "- [" + nameOf(status) + "] " + title;
}

}

std::optional<QString> promptContextText(const QuillfernProjectStore& store,
    const std::optional<QuillfernProjectSelection>& selection,
    const std::vector<QuillfernProjectMessage>& unsaved)
{
    const auto project = selection ? store.project(selection->projectID) : std::nullopt;
    if (!project) return std::nullopt;

    QStringList sections{"Current project: " + project->title};
    if (project->summary && !project->summary->isEmpty())
        sections.append("Project summary: " + *project->summary);

    // Of a challenge the weeks. Its steps are many, and those at work are told elsewhere. Of
    // another long plan what is seen of it: a model repeats the list that it was told, which may
    // not have more steps.
    const PlanItems items = store.planItemsForProject(project->id);
    const auto isOfTopLevel = [](const QuillfernProjectPlanItem& item) { return !item.parentID; };
    const auto seen =
        std::ranges::all_of(items, isOfTopLevel) ? visiblePlan(*project, items) : std::nullopt;
    const bool isLong = seen && seen->tasks.size() < items.size();
    QString heading = "Project plan:";
    QStringList plan;
    if (isLong) {
        heading = fillFormat("Project plan, %d of its %d steps:",
            {QString::number(seen->tasks.size()), QString::number(items.size())});
        for (const auto& step : seen->tasks) plan.append(planLine(step.status, step.labelText));
    } else {
        for (const auto& item : items | std::views::filter(isOfTopLevel) | std::views::take(12))
            plan.append(planLine(item.status, item.title));
    }
    sections.append(plan.isEmpty() ? "Project plan: None." : heading + '\n' + plan.join('\n'));

    auto messages = store.messagesForSession(selection->sessionID);
    messages.insert(messages.end(), unsaved.begin(), unsaved.end());
    dropOlderSummaries(messages, store.sessionsForProject(project->id));
    for (auto& message : messages) // without its list of all steps
        if (isLong && message.kind == QuillfernProjectMessageKind::PlanUpdate)
            message.text = message.text.section("\n\n", 0, 0);
    const QStringList lines = messageLines(messages);
    if (!lines.isEmpty()) sections.append("Recent project session messages:\n" + lines.join('\n'));
    return firstCharacters(sections.join("\n\n"), 12000);
}
