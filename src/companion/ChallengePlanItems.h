#pragma once

#include "projects/QuillfernProject.h"

struct ChallengeRecord;

// A challenge as the plan of a project: each milestone with its checkpoints and their steps, as far
// as the user has come.
std::vector<QuillfernProjectPlanItem> challengePlanItems(
    const ChallengeRecord& challenge, const QDateTime& now);
