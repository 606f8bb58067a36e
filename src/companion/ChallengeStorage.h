#pragma once

#include "AccountStorage.h"
#include "StorageCallbacks.h"
#include "challenges/ChallengeMilestoneManager.h"

// Stores the challenges, and takes over those that an earlier version kept in the user's folder.
class ChallengeStorage {
public:
    ChallengeStorage(ChallengeMilestoneManager& challenges, const StorageCallbacks& callbacks)
        : m_challenges(challenges)
        , m_callbacks(callbacks)
    {
    }

    // Sends the newest record of each challenge. What the server made of it comes back, unless the
    // challenge went on meanwhile.
    void sync(AccountStorage& account, const ChallengeRecord& record);

    Task<> load(AccountStorage& account, std::stop_token stop);

private:
    void migrate(AccountStorage& account, const std::vector<ChallengeRecord>& legacyRecords,
        const std::vector<ChallengeRecord>& serverRecords);
    Task<> send(AccountStorage& account, ChallengeRecord record, std::stop_token stop);

    ChallengeMilestoneManager& m_challenges;
    const StorageCallbacks& m_callbacks;
};
