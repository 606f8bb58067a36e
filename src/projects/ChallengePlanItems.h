#pragma once

#include "QuillfernProject.h"
#include "challenges/ChallengeMilestoneDirective.h"

// A challenge as the plan of a project: each milestone with its checkpoints and their steps, as far
// as the user has come.
std::vector<QuillfernProjectPlanItem> challengePlanItems(
    const ChallengeRecord& challenge, const QDateTime& now);

// What somebody who has changed these items has done or taken back. Others don't count.
ChallengeProgressUpdate challengeProgress(const QString& challengeID,
    const std::vector<QuillfernProjectPlanItem>& before,
    const std::vector<QuillfernProjectPlanItem>& after);

// How far the user has come with an item. One that isn't of the challenge keeps its status.
QuillfernProjectPlanItemStatus challengePlanItemStatus(
    const QuillfernProjectPlanItem& item, const ChallengeRecord& challenge);
