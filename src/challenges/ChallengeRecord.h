#pragma once

// A challenge is a programme of several weeks: milestones, as a rule one a week, their checkpoints,
// each for one working session, and the steps of a checkpoint.

#include "base/Dates.h"

#include <set>

enum class ChallengeStatus { Active, Paused, Completed, Archived, Abandoned };
template <>
inline constexpr auto namesOf<ChallengeStatus> =
    std::to_array<Name<ChallengeStatus>>({{ChallengeStatus::Active, "active"},
        {ChallengeStatus::Paused, "paused"}, {ChallengeStatus::Completed, "completed"},
        {ChallengeStatus::Archived, "archived"}, {ChallengeStatus::Abandoned, "abandoned"}});

inline bool isCurrentWork(ChallengeStatus status)
{
    return status == ChallengeStatus::Active || status == ChallengeStatus::Paused;
}

struct ChallengeStep {
    QString id;
    QString text;
    std::optional<QString> artifactURL;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("text", self.text);
        field("artifact_url", self.artifactURL);
    }
    bool operator==(const ChallengeStep&) const = default;
};

struct ChallengeCheckpoint {
    QString id;
    QString title;
    QString outcomeSummary;
    qint64 estimatedMinutes = 0;
    std::vector<ChallengeStep> steps;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("title", self.title);
        field("outcome_summary", self.outcomeSummary);
        field("estimated_minutes", self.estimatedMinutes);
        field("steps", self.steps);
    }
    bool operator==(const ChallengeCheckpoint&) const = default;
};

enum class ChallengeMilestoneStatus { Upcoming, Active, Done };
template <>
inline constexpr auto namesOf<ChallengeMilestoneStatus> =
    std::to_array<Name<ChallengeMilestoneStatus>>({{ChallengeMilestoneStatus::Upcoming, "upcoming"},
        {ChallengeMilestoneStatus::Active, "active"}, {ChallengeMilestoneStatus::Done, "done"}});

struct ChallengeMilestone {
    qint64 milestoneNumber = 0; // from 1; people see it as the number of the week
    QString title;
    QString summary;
    qint64 dayStart = 0; // from 1
    qint64 dayEnd = 0; // inclusive
    std::vector<ChallengeCheckpoint> checkpoints;
    std::optional<QString> completionReflection; // its presence marks the milestone as done

    bool includesDay(qint64 day) const { return dayStart <= day && day <= dayEnd; }
    bool isFinished(const std::set<QString>& completedCheckpointIDs) const;
    // Done is a week when it is finished, or when its days are over.
    ChallengeMilestoneStatus status(
        qint64 currentDay, const std::set<QString>& completedCheckpointIDs = {}) const;

    static void fields(auto& self, auto&& field)
    {
        field("milestone_number", self.milestoneNumber);
        field("title", self.title);
        field("summary", self.summary);
        field("day_start", self.dayStart);
        field("day_end", self.dayEnd);
        field("checkpoints", self.checkpoints);
        field("completion_reflection", self.completionReflection);
    }
    bool operator==(const ChallengeMilestone&) const = default;
};

void sortMilestonesByNumber(std::vector<ChallengeMilestone>& milestones);

struct ChallengeRecord {
    qint64 schemaVersion = 2; // as read; version 2 is written
    QString id;
    QString title;
    qint64 totalDays = 0;
    std::vector<ChallengeMilestone> milestones;
    qint64 currentDay = 1;
    std::optional<qint64> activeMilestoneNumber;
    std::optional<QString> activeCheckpointID;
    std::set<QString> completedCheckpointIDs;
    std::set<QString> completedStepIDs;
    ChallengeStatus status = ChallengeStatus::Active;
    std::optional<QDateTime> pausedAt;
    double totalPausedDuration = 0; // seconds in pauses that have ended
    QDateTime createdAt;
    QDateTime updatedAt;

    // A challenge on its first day.
    static ChallengeRecord starting(QString id, QString title, qint64 totalDays,
        std::vector<ChallengeMilestone> milestones, const QDateTime& now);

    // Counts local calendar days from 1, without those spent paused.
    qint64 computedCurrentDay(const QDateTime& now) const;
    // Null when no milestone has the active number and none covers the current day.
    const ChallengeMilestone* activeMilestone() const;

    // To its first open checkpoint, unless the user is at one there.
    void goTo(const ChallengeMilestone& milestone);
    // Who is ahead of the days stays ahead.
    void alignActiveMilestoneWithCurrentDay();
    // Who has gone back to an earlier week stays there until the next day.
    void alignWithDayOf(const QDateTime& now);
    void advanceAfterCompletedCheckpoint();
    void resume(const QDateTime& now);

    static void fields(auto& self, auto&& field)
    {
        field("schema_version", self.schemaVersion, IfAbsent::KeepInitial);
        field("id", self.id);
        field("title", self.title);
        field("total_days", self.totalDays);
        field("milestones", self.milestones, IfAbsent::KeepInitial);
        field("current_day", self.currentDay, IfAbsent::KeepInitial);
        field("active_milestone_number", self.activeMilestoneNumber);
        field("active_checkpoint_id", self.activeCheckpointID);
        field("completed_checkpoint_ids", self.completedCheckpointIDs, IfAbsent::KeepInitial);
        field("completed_step_ids", self.completedStepIDs, IfAbsent::KeepInitial);
        field("status", self.status, IfAbsent::KeepInitial);
        field("paused_at", self.pausedAt);
        field("total_paused_duration_seconds", self.totalPausedDuration, IfAbsent::KeepInitial);
        field("created_at", self.createdAt, IfAbsent::KeepInitial);
        field("updated_at", self.updatedAt, IfAbsent::KeepInitial);
    }
    bool operator==(const ChallengeRecord&) const = default;
};

template <>
struct JsonValue<ChallengeRecord> {
    static ChallengeRecord read(const Json& json);
    static Json write(const ChallengeRecord& record);
};

// Challenges once had phases, without checkpoints. Fills in what only the older keys hold.
void readChallengePhases(const Json& json, std::vector<ChallengeMilestone>& milestones,
    std::optional<qint64>& activeMilestoneNumber);
