#pragma once

#include "challenges/ChallengeRecordStore.h"

// An earlier version kept the challenges in a folder of the user.
std::vector<ChallengeRecord> loadLegacyChallenges(const QString& userID);
// When the server has them all. What can't be read stays: it may be damaged or of a newer version.
void removeLegacyChallenges(const QString& userID);

// Dates come back from the server in whole seconds.
bool isOlder(const ChallengeRecord& record, const ChallengeRecord& other);
