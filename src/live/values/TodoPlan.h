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

struct GeminiLiveTodoTask {
    QString id;
    QString labelText;
    std::optional<QString> detailText;
    GeminiLiveTodoTaskStatus status = GeminiLiveTodoTaskStatus::Pending;

    bool operator==(const GeminiLiveTodoTask&) const = default;
};

struct GeminiLiveTodoPlan {
    QString titleText;
    std::optional<QString> activeTaskID; // a model may name a task that isn't there
    std::vector<GeminiLiveTodoTask> tasks;

    // The plan as the model reads it: its title, then one line a task.
    QString summaryText() const;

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
