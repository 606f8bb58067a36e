#pragma once

// What the user's work is made of. A project has sessions, a session collects messages and live
// runs, and a plan is a list of items. Records name each other by id only.
//
// A field that is added later must be optional or IfAbsent::KeepInitial: stored records lack it,
// and one that can't be read makes its whole list unreadable.

#include "base/Dates.h"
#include "base/Ids.h"
#include "live/values/LiveProvider.h"
#include "live/values/TodoPlan.h"

enum class QuillfernProjectSourceType { Blank, GuidedTemplate, ChallengeTemplate, Generated };
template <>
inline constexpr auto namesOf<QuillfernProjectSourceType> =
    std::to_array<Name<QuillfernProjectSourceType>>({
        {QuillfernProjectSourceType::Blank, "blank"},
        {QuillfernProjectSourceType::GuidedTemplate, "guided_template"},
        {QuillfernProjectSourceType::ChallengeTemplate, "challenge_template"},
        {QuillfernProjectSourceType::Generated, "generated"},
    });

enum class QuillfernProjectStatus { Active, Archived, Deleted };
template <>
inline constexpr auto namesOf<QuillfernProjectStatus> =
    std::to_array<Name<QuillfernProjectStatus>>({
        {QuillfernProjectStatus::Active, "active"},
        {QuillfernProjectStatus::Archived, "archived"},
        {QuillfernProjectStatus::Deleted, "deleted"},
    });

enum class QuillfernProjectSessionStatus { Active, Archived };
template <>
inline constexpr auto namesOf<QuillfernProjectSessionStatus> =
    std::to_array<Name<QuillfernProjectSessionStatus>>({
        {QuillfernProjectSessionStatus::Active, "active"},
        {QuillfernProjectSessionStatus::Archived, "archived"},
    });

enum class QuillfernProjectMessageRole { User, Assistant, System, Tool };
template <>
inline constexpr auto namesOf<QuillfernProjectMessageRole> =
    std::to_array<Name<QuillfernProjectMessageRole>>({
        {QuillfernProjectMessageRole::User, "user"},
        {QuillfernProjectMessageRole::Assistant, "assistant"},
        {QuillfernProjectMessageRole::System, "system"},
        {QuillfernProjectMessageRole::Tool, "tool"},
    });

enum class QuillfernProjectMessageKind {
    UserText,
    AssistantText,
    LiveTranscript,
    ScreenQuestion,
    ScreenAnswer,
    PlanUpdate,
    ContextUpdate,
    SessionSummary,
    SystemEvent,
};
template <>
inline constexpr auto namesOf<QuillfernProjectMessageKind> =
    std::to_array<Name<QuillfernProjectMessageKind>>({
        {QuillfernProjectMessageKind::UserText, "user_text"},
        {QuillfernProjectMessageKind::AssistantText, "assistant_text"},
        {QuillfernProjectMessageKind::LiveTranscript, "live_transcript"},
        {QuillfernProjectMessageKind::ScreenQuestion, "screen_question"},
        {QuillfernProjectMessageKind::ScreenAnswer, "screen_answer"},
        {QuillfernProjectMessageKind::PlanUpdate, "plan_update"},
        {QuillfernProjectMessageKind::ContextUpdate, "context_update"},
        {QuillfernProjectMessageKind::SessionSummary, "session_summary"},
        {QuillfernProjectMessageKind::SystemEvent, "system_event"},
    });

enum class QuillfernProjectPlanItemKind { Milestone, Checkpoint, Step };
template <>
inline constexpr auto namesOf<QuillfernProjectPlanItemKind> =
    std::to_array<Name<QuillfernProjectPlanItemKind>>({
        {QuillfernProjectPlanItemKind::Milestone, "milestone"},
        {QuillfernProjectPlanItemKind::Checkpoint, "checkpoint"},
        {QuillfernProjectPlanItemKind::Step, "step"},
    });

using QuillfernProjectPlanItemStatus = GeminiLiveTodoTaskStatus;
using QuillfernProjectLiveProvider = QuillfernLiveProvider;

struct QuillfernProject {
    QUuid id;
    QString title;
    std::optional<QString> summary;
    std::map<QString, QString> context;
    QuillfernProjectSourceType sourceType = {};
    std::optional<QString> sourceSlug; // of the template or challenge it was made from
    QuillfernProjectStatus status = {};
    std::optional<QUuid> activeSessionID;
    std::optional<QUuid> activePlanItemID;
    QDateTime createdAt;
    QDateTime updatedAt;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("title", self.title);
        field("summary", self.summary);
        field("context", self.context);
        field("source_type", self.sourceType);
        field("source_slug", self.sourceSlug);
        field("status", self.status);
        field("active_session_id", self.activeSessionID);
        field("active_plan_item_id", self.activePlanItemID);
        field("created_at", self.createdAt);
        field("updated_at", self.updatedAt);
    }
    bool operator==(const QuillfernProject&) const = default;
};

struct QuillfernProjectSession {
    QUuid id;
    QUuid projectID;
    QString title;
    std::optional<QString> summary;
    QuillfernProjectSessionStatus status = {};
    QDateTime lastActivityAt;
    QDateTime createdAt;
    QDateTime updatedAt;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("project_id", self.projectID);
        field("title", self.title);
        field("summary", self.summary);
        field("status", self.status);
        field("last_activity_at", self.lastActivityAt);
        field("created_at", self.createdAt);
        field("updated_at", self.updatedAt);
    }
    bool operator==(const QuillfernProjectSession&) const = default;
};

struct QuillfernProjectMessage {
    QUuid id;
    QUuid projectID;
    QUuid sessionID;
    QuillfernProjectMessageRole role = {};
    QuillfernProjectMessageKind kind = {};
    QString text;
    std::map<QString, QString> metadata;
    std::optional<QUuid> liveRunID;
    qint64 sequence = 0; // the position in its session
    QDateTime createdAt;
    QDateTime updatedAt;

    // Of an answer, the sentence that sums it up and the answer itself
    QString wholeText() const
    {
        const auto detail = metadata.find("detail");
        if (detail == metadata.end() || text.contains(detail->second.trimmed())) return text;
        return text + "\n\n" + detail->second.trimmed();
    }

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("project_id", self.projectID);
        field("session_id", self.sessionID);
        field("role", self.role);
        field("kind", self.kind);
        field("text", self.text);
        field("metadata", self.metadata);
        field("live_run_id", self.liveRunID);
        field("sequence", self.sequence);
        field("created_at", self.createdAt);
        field("updated_at", self.updatedAt);
    }
    bool operator==(const QuillfernProjectMessage&) const = default;
};

// What an item's metadata may hold.
namespace PlanItemKey {
inline constexpr char planTitle[] = "working_plan_title"; // that the item's plan has of its own
inline constexpr char step[] = "working_plan_step_id"; // the id that the step's author gave it
inline constexpr char challengeStep[] = "challenge_step_id";
inline constexpr char challengeCheckpoint[] = "challenge_checkpoint_id";
inline constexpr char challengeMilestone[] = "milestone_number";
}

struct QuillfernProjectPlanItem {
    QUuid id;
    QUuid projectID;
    std::optional<QUuid> parentID;
    QuillfernProjectPlanItemKind kind = {};
    QString title;
    std::optional<QString> detail;
    QuillfernProjectPlanItemStatus status = {};
    qint64 sortOrder = 0;
    std::map<QString, QString> metadata;
    QDateTime createdAt;
    QDateTime updatedAt;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("project_id", self.projectID);
        field("parent_id", self.parentID);
        field("kind", self.kind);
        field("title", self.title);
        field("detail", self.detail);
        field("status", self.status);
        field("sort_order", self.sortOrder);
        field("metadata", self.metadata);
        field("created_at", self.createdAt);
        field("updated_at", self.updatedAt);
    }
    std::optional<QString> metadataText(const char* key) const
    {
        const auto found = metadata.find(key);
        return found == metadata.end() ? std::nullopt : std::optional(found->second);
    }
    bool operator==(const QuillfernProjectPlanItem&) const = default;
};

struct QuillfernProjectLiveRun {
    QUuid id;
    QUuid projectID;
    QUuid sessionID;
    QuillfernProjectLiveProvider provider = {};
    QString model;
    QDateTime startedAt;
    std::optional<QDateTime> endedAt; // absent while the run is open
    std::optional<QString> endReason;
    std::map<QString, double> usageMetrics;
    QDateTime createdAt;
    QDateTime updatedAt;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("project_id", self.projectID);
        field("session_id", self.sessionID);
        field("provider", self.provider);
        field("model", self.model);
        field("started_at", self.startedAt);
        field("ended_at", self.endedAt);
        field("end_reason", self.endReason);
        field("usage_metrics", self.usageMetrics);
        field("created_at", self.createdAt);
        field("updated_at", self.updatedAt);
    }
    bool operator==(const QuillfernProjectLiveRun&) const = default;
};

struct QuillfernProjectSelection {
    QUuid projectID;
    QUuid sessionID;
    bool operator==(const QuillfernProjectSelection&) const = default;
};
