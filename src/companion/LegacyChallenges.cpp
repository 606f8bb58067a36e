#include "LegacyChallenges.h"

#include "app/Configuration.h"

std::vector<ChallengeRecord> loadLegacyChallenges(const QString& userID)
{
    const auto store = ChallengeRecordStore::userStore(userID, Configuration().dataFolder());
    return store ? store->loadAllRecords() : std::vector<ChallengeRecord>();
}

void removeLegacyChallenges(const QString& userID)
{
    const QString folder = Configuration().dataFolder();
    const auto store = ChallengeRecordStore::userStore(userID, folder);
    if (store && !store->holdsUnreadableRecords())
        ChallengeRecordStore::removeUserChallengesDirectory(userID, folder);
}

bool isOlder(const ChallengeRecord& record, const ChallengeRecord& other)
{
    return record.updatedAt.toSecsSinceEpoch() < other.updatedAt.toSecsSinceEpoch();
}
