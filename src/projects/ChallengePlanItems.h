#pragma once

#include "QuillfernProject.h"
#include "challenges/ChallengeMilestoneDirective.h"

// A challenge as the plan of a project: each milestone with its checkpoints and their steps, as far
// as the user has come.
std::vector<QuillfernProjectPlanItem> challengePlanItems(
    const ChallengeRecord& challenge, const QDateTime& now);

// What somebody has done or taken back who has changed a part of the plan, and, where that is a
// checkpoint, what they have added to its steps, left out or worded anew.
ChallengeProgressUpdate challengeProgress(const ChallengeRecord& challenge,
    const std::vector<QuillfernProjectPlanItem>& plan, const std::optional<QUuid>& partID,
    std::vector<QuillfernProjectPlanItem> changedPart);

// How far the user has come with an item. One that isn't of the challenge keeps its status.
QuillfernProjectPlanItemStatus challengePlanItemStatus(
    const QuillfernProjectPlanItem& item, const ChallengeRecord& challenge);
