#pragma once

#include "ChallengeRecord.h"

// What the rest of the program shows and remembers of a challenge: the record without its dates,
// with the live model's latest coaching note.
struct ChallengeProgressSnapshot {
    QString challengeID;
    QString title;
    qint64 currentDay = 1;
    qint64 totalDays = 0;
    std::optional<qint64> activeMilestoneNumber;
    std::optional<QString> activeCheckpointID;
    std::optional<QString> phaseInsight;
    std::vector<ChallengeMilestone> milestones;
    std::set<QString> completedCheckpointIDs;
    std::set<QString> completedStepIDs;
    ChallengeStatus status = ChallengeStatus::Active;

    static ChallengeProgressSnapshot of(
        const ChallengeRecord& record, std::optional<QString> phaseInsight = {});

    // Null when there is none. An active number that no milestone has means none here, while the
    // record falls back to the day.
    const ChallengeMilestone* activeMilestone() const;
    const ChallengeCheckpoint* activeCheckpoint() const;

    qsizetype totalStepCount() const;
    qsizetype completedStepCount() const;
    qsizetype activeMilestoneStepCount() const;
    qsizetype activeMilestoneCompletedStepCount() const;
    qsizetype totalCheckpointCount() const;
    qsizetype completedCheckpointCount() const;

    // Tells the live model where the user stands, with the ids that its progress tool takes.
    QString progressContextText() const;

    static void fields(auto& self, auto&& field)
    {
        field("challenge_id", self.challengeID);
        field("title", self.title);
        field("current_day", self.currentDay);
        field("total_days", self.totalDays);
        field("active_milestone_number", self.activeMilestoneNumber);
        field("active_checkpoint_id", self.activeCheckpointID);
        field("phase_insight", self.phaseInsight);
        field("milestones", self.milestones, IfAbsent::KeepInitial);
        field("completed_checkpoint_ids", self.completedCheckpointIDs, IfAbsent::KeepInitial);
        field("completed_step_ids", self.completedStepIDs, IfAbsent::KeepInitial);
        field("status", self.status, IfAbsent::KeepInitial);
    }
    bool operator==(const ChallengeProgressSnapshot&) const = default;
};

template <>
struct JsonValue<ChallengeProgressSnapshot> {
    static ChallengeProgressSnapshot read(const Json& json);
    static Json write(const ChallengeProgressSnapshot& snapshot) { return writeRecord(snapshot); }
};
