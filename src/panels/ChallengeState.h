#pragma once

#include "challenges/ChallengeMilestoneManager.h"

// What the page of the challenges shows.
Json challengeState(const ChallengeMilestoneManager& challenges);
