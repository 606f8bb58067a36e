#pragma once

#include "AccountStorage.h"
#include "challenges/ChallengeMilestoneManager.h"

// Stores the challenges, and takes over those that an earlier version kept in the user's folder.
class ChallengeStorage {
public:
    explicit ChallengeStorage(ChallengeMilestoneManager& challenges) : m_challenges(challenges) { }

    // Sends the newest record of each challenge. What the server made of it comes back, unless the
    // challenge went on meanwhile.
    void sync(AccountStorage& account, const ChallengeRecord& record);

    Task<> load(AccountStorage& account, std::stop_token stop);

private:
    void migrate(AccountStorage& account, const std::vector<ChallengeRecord>& legacyRecords,
        const std::vector<ChallengeRecord>& serverRecords);
    Task<> send(AccountStorage& account, ChallengeRecord record, std::stop_token stop);

    ChallengeMilestoneManager& m_challenges;
};
