#pragma once

#include "challenges/ChallengeMilestoneManager.h"

// What the page of the challenges shows.
Json challengeState(const ChallengeMilestoneManager& challenges);
// Where the challenge stands: "Day 3 / 30 - Week 1 - Ship the landing page".
QString detailText(const ChallengeProgressSnapshot& challenge);
