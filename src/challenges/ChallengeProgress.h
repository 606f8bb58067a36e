#pragma once

#include "ChallengeMilestoneDirective.h"

// Notes in the record what the live model reports. Ids that the record doesn't have are dropped.
void applyProgress(const ChallengeProgressUpdate& update, ChallengeRecord& record);
