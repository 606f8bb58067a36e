#pragma once

#include "base/Clock.h"
#include "base/Dates.h"
#include "challenges/ChallengeProgressSnapshot.h"
#include "live/values/TodoPlan.h"

#include <QStringList>

// The user's current thread of work, and the changes to it that the backend sends.

enum class QuillfernWorkingPlanStatus { Active, Completed, Abandoned };

template <>
inline constexpr auto namesOf<QuillfernWorkingPlanStatus> =
    std::to_array<Name<QuillfernWorkingPlanStatus>>({{QuillfernWorkingPlanStatus::Active, "active"},
        {QuillfernWorkingPlanStatus::Completed, "completed"},
        {QuillfernWorkingPlanStatus::Abandoned, "abandoned"}});

enum class QuillfernWorkingContextEventKind {
    UserQuestion,
    AssistantAnswer,
    ContextUpdate,
    PlanUpdate
};

template <>
inline constexpr auto namesOf<QuillfernWorkingContextEventKind> =
    std::to_array<Name<QuillfernWorkingContextEventKind>>(
        {{QuillfernWorkingContextEventKind::UserQuestion, "user_question"},
            {QuillfernWorkingContextEventKind::AssistantAnswer, "assistant_answer"},
            {QuillfernWorkingContextEventKind::ContextUpdate, "context_update"},
            {QuillfernWorkingContextEventKind::PlanUpdate, "plan_update"}});

enum class QuillfernWorkingPlanPatchAction { Replace, Update, Complete, Abandon, Clear };

template <>
inline constexpr auto namesOf<QuillfernWorkingPlanPatchAction> =
    std::to_array<Name<QuillfernWorkingPlanPatchAction>>(
        {{QuillfernWorkingPlanPatchAction::Replace, "replace"},
            {QuillfernWorkingPlanPatchAction::Update, "update"},
            {QuillfernWorkingPlanPatchAction::Complete, "complete"},
            {QuillfernWorkingPlanPatchAction::Abandon, "abandon"},
            {QuillfernWorkingPlanPatchAction::Clear, "clear"}});

struct QuillfernWorkingPlan {
    QString titleText;
    std::optional<QString> sourceChallengeID; // the challenge that the plan was made from
    std::optional<QString> activeStepID;
    std::vector<GeminiLiveTodoTask> steps;
    QuillfernWorkingPlanStatus status = QuillfernWorkingPlanStatus::Active;
    qint64 version = 1; // raised by every change
    QDateTime updatedAt;

    static void fields(auto& self, auto&& field)
    {
        field("title_text", self.titleText);
        field("source_challenge_id", self.sourceChallengeID);
        field("active_step_id", self.activeStepID);
        field("steps", self.steps);
        field("status", self.status);
        field("version", self.version);
        field("updated_at", self.updatedAt);
    }
    bool operator==(const QuillfernWorkingPlan&) const = default;
};

struct QuillfernWorkingContextEvent {
    QString id;
    QuillfernWorkingContextEventKind kind = QuillfernWorkingContextEventKind::ContextUpdate;
    QString text;
    QDateTime createdAt;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("kind", self.kind);
        field("text", self.text);
        field("created_at", self.createdAt);
    }
    bool operator==(const QuillfernWorkingContextEvent&) const = default;
};

struct QuillfernWorkingContextSnapshot {
    qint64 schemaVersion = 1;
    QString summaryText;
    std::vector<QuillfernWorkingContextEvent> recentEvents; // oldest first
    std::optional<QuillfernWorkingPlan> activePlan;
    std::optional<ChallengeProgressSnapshot> activeChallenge;
    QDateTime updatedAt = SystemClock().now();

    static void fields(auto& self, auto&& field)
    {
        field("schema_version", self.schemaVersion, IfAbsent::KeepInitial);
        field("summary_text", self.summaryText, IfAbsent::KeepInitial);
        field("recent_events", self.recentEvents, IfAbsent::KeepInitial);
        field("active_plan", self.activePlan);
        field("active_challenge", self.activeChallenge);
        field("updated_at", self.updatedAt, IfAbsent::KeepInitial);
    }
    bool operator==(const QuillfernWorkingContextSnapshot&) const = default;
};

struct QuillfernWorkingContextPatch {
    std::optional<QString> summaryText;
    QStringList recentEvents;

    static void fields(auto& self, auto&& field)
    {
        field("summary_text", self.summaryText);
        field("recent_events", self.recentEvents, IfAbsent::KeepInitial);
    }
    bool operator==(const QuillfernWorkingContextPatch&) const = default;
};

struct QuillfernWorkingPlanStepInsertion {
    GeminiLiveTodoTask step;
    std::optional<QString> afterStepID;

    static void fields(auto& self, auto&& field)
    {
        field("step", self.step);
        field("after_step_id", self.afterStepID);
    }
    bool operator==(const QuillfernWorkingPlanStepInsertion&) const = default;
};

struct QuillfernWorkingPlanPatch {
    std::optional<qint64> baseVersion; // not checked: a patch changes whatever plan is current
    std::optional<QuillfernWorkingPlanPatchAction> action;
    std::optional<QString> titleText;
    std::optional<QString> activeStepID;
    std::optional<QuillfernWorkingPlanStatus> status;
    std::vector<GeminiLiveTodoTask> steps; // a whole new list
    std::vector<GeminiLiveTodoTask> updatedSteps;
    std::vector<QuillfernWorkingPlanStepInsertion> insertedSteps;
    QStringList removedStepIDs;

    static void fields(auto& self, auto&& field)
    {
        field("base_version", self.baseVersion);
        field("action", self.action);
        field("title_text", self.titleText);
        field("active_step_id", self.activeStepID);
        field("status", self.status);
        field("steps", self.steps, IfAbsent::KeepInitial);
        field("updated_steps", self.updatedSteps, IfAbsent::KeepInitial);
        field("inserted_steps", self.insertedSteps, IfAbsent::KeepInitial);
        field("removed_step_ids", self.removedStepIDs, IfAbsent::KeepInitial);
    }
    bool operator==(const QuillfernWorkingPlanPatch&) const = default;
};
