#pragma once

#include "ChallengeRecord.h"

// How large a challenge from outside may be: from the live model, a link or a plan. Texts count
// characters.
namespace ChallengeLimits {
inline constexpr qint64 totalDays = 365;
inline constexpr qsizetype milestones = 12;
inline constexpr qsizetype checkpoints = 5; // a milestone
inline constexpr qsizetype steps = 8; // a checkpoint
inline constexpr qsizetype challengeTitle = 120;
inline constexpr qsizetype title = 80;
inline constexpr qsizetype summary = 400;
inline constexpr qsizetype stepText = 280;
inline constexpr qsizetype artifactURL = 2048;
}

// Brings milestones into their order and limits. Of those with the same number, and of neighbouring
// checkpoints and steps with the same id, the first stays; elsewhere such an id gets a number.
std::vector<ChallengeMilestone> sanitizedMilestones(
    std::vector<ChallengeMilestone> milestones, qint64 totalDays);
