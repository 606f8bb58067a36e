#pragma once

#include "ChallengeMilestoneDirective.h"

// Whether the part that the update moves to is there and still to be done. Else nobody moves.
bool canMove(const ChallengeProgressUpdate& update, const ChallengeRecord& record);
// Notes in the record what the live model reports. Ids that the record doesn't have are dropped.
void applyProgress(const ChallengeProgressUpdate& update, ChallengeRecord& record);
