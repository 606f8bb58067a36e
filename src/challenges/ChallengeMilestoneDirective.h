#pragma once

#include "ChallengeRecord.h"

#include <variant>

// What the live model asks for with its two challenge tools: to start a challenge, or to note
// progress in one.

struct CompletedMilestoneReflection {
    qint64 milestoneNumber = 0;
    QString reflection;

    bool operator==(const CompletedMilestoneReflection&) const = default;
};

struct ChallengeProgressUpdate {
    QString challengeID;
    std::optional<qint64> currentDay;
    std::optional<qint64> activeMilestoneNumber;
    std::optional<QString> activeCheckpointID;
    std::optional<QString> phaseInsight; // a coaching note
    QStringList completedCheckpointIDs;
    QStringList completedStepIDs;
    std::vector<CompletedMilestoneReflection> completedMilestoneReflections;
    // What wasn't done after all. Only the user's plan says so, the model's tool has no word for
    // it.
    QStringList reopenedStepIDs;
    QStringList reopenedCheckpointIDs;
    std::vector<qint64> reopenedMilestoneNumbers;
    // With its steps as they are from now on. Only a planner changes them.
    std::optional<ChallengeCheckpoint> changedCheckpoint;

    bool operator==(const ChallengeProgressUpdate&) const = default;
};

using ChallengeMilestoneDirective = std::variant<ChallengeRecord, ChallengeProgressUpdate>;

// Read the arguments of a call. None when too much is missing, or a challenge has more milestones
// than it may: the last ones are what it is about.
std::optional<ChallengeRecord> fromInitChallengeArguments(
    const Json& arguments, const QDateTime& now);
std::optional<ChallengeProgressUpdate> fromUpdateProgressArguments(const Json& arguments);
