#pragma once

#include "base/JsonRecord.h"

// The plan of small tasks that the live model shows and keeps up to date.

enum class GeminiLiveTodoTaskStatus { Pending, Active, Done, Blocked, Skipped };

template <>
inline constexpr auto namesOf<GeminiLiveTodoTaskStatus> =
    std::to_array<Name<GeminiLiveTodoTaskStatus>>({{GeminiLiveTodoTaskStatus::Pending, "pending"},
        {GeminiLiveTodoTaskStatus::Active, "active"}, {GeminiLiveTodoTaskStatus::Done, "done"},
        {GeminiLiveTodoTaskStatus::Blocked, "blocked"},
        {GeminiLiveTodoTaskStatus::Skipped, "skipped"}});

// Done or skipped
inline bool isComplete(GeminiLiveTodoTaskStatus status)
{
    return status == GeminiLiveTodoTaskStatus::Done || status == GeminiLiveTodoTaskStatus::Skipped;
}

// A step of a plan, wherever it is: with the live model, in the working context, on the bar.
struct GeminiLiveTodoTask {
    QString id;
    QString labelText;
    std::optional<QString> detailText;
    GeminiLiveTodoTaskStatus status = GeminiLiveTodoTaskStatus::Pending;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("label_text", self.labelText);
        field("detail_text", self.detailText);
        field("status", self.status);
    }
    bool operator==(const GeminiLiveTodoTask&) const = default;
};

struct GeminiLiveTodoPlan {
    static constexpr qsizetype titleLength = 64; // of one that the model shows
    static constexpr std::size_t mostTasks = 9; // that it shows, and that are seen at once

    QString titleText;
    std::optional<QString> activeTaskID; // a model may name a task that isn't there
    std::vector<GeminiLiveTodoTask> tasks;
    // Those of a longer plan that aren't seen
    qsizetype tasksAbove = 0;
    qsizetype tasksBelow = 0;

    // The plan as the model reads it: its title, then one line a task.
    QString summaryText() const;
    bool hasOpenTask() const;

    bool operator==(const GeminiLiveTodoPlan&) const = default;
};

// What a call of the todo-plan tool asks for: to show a plan, or to hide the one that is shown.
struct GeminiLiveTodoPlanDirective {
    std::optional<GeminiLiveTodoPlan> plan;
    bool shouldHidePlan = false;

    // None when the call neither hides the plan nor brings a usable task.
    static std::optional<GeminiLiveTodoPlanDirective> fromArguments(const Json& arguments);

    bool operator==(const GeminiLiveTodoPlanDirective&) const = default;
};
