#include "ChallengeStorage.h"

namespace {

// Dates come back in whole seconds.
bool isOlder(const ChallengeRecord& record, const ChallengeRecord& other)
{
    return record.updatedAt.toSecsSinceEpoch() < other.updatedAt.toSecsSinceEpoch();
}

// The folder's last record is on the server. What can't be read stays: it may be damaged or of a
// newer version.
void removeLegacyFolder(const QString& userID)
{
    const QString folder = ChallengeRecordStore::defaultBaseDirectory();
    const auto store = ChallengeRecordStore::userStore(userID, folder);
    if (store && !store->holdsUnreadableRecords())
        ChallengeRecordStore::removeUserChallengesDirectory(userID, folder);
}

}

void ChallengeStorage::sync(AccountStorage& account, const ChallengeRecord& record)
{
    const auto run = [this, &account, record](
                         std::stop_token stop) { return send(account, record, stop); };
    account.challenges.add({"Failed to sync challenge", run, record.id, record.updatedAt});
}

Task<> ChallengeStorage::send(AccountStorage& account, ChallengeRecord record, std::stop_token stop)
{
    const auto before = m_challenges.record(record.id);
    const auto reply = co_await account.post(StorageRoutes::challengeSync, {record}, stop);
    const ChallengeRecord stored = reply.record.value_or(record);
    const auto current = m_challenges.record(stored.id);
    if (current && current == before && !isOlder(stored, *current)
        && !account.challenges.holds(stored.id))
        m_challenges.applySyncReply(stored);
}

Task<> ChallengeStorage::load(AccountStorage& account, std::stop_token stop)
{
    const auto ask = [&account](
                         std::stop_token stop) { return account.loadChallengeRecords(stop); };
    const auto serverRecords =
        co_await account.challenges.load<std::vector<ChallengeRecord>>(ask, stop);

    const auto store = ChallengeRecordStore::userStore(account.userID);
    const auto legacyRecords = store ? store->loadAllRecords() : std::vector<ChallengeRecord>();
    auto records = serverRecords;
    records.insert(records.end(), legacyRecords.begin(), legacyRecords.end());
    m_challenges.loadRecords(std::move(records));
    migrate(account, legacyRecords, serverRecords);
}

void ChallengeStorage::migrate(AccountStorage& account,
    const std::vector<ChallengeRecord>& legacyRecords,
    const std::vector<ChallengeRecord>& serverRecords)
{
    if (legacyRecords.empty()) return;
    const auto missingIDs = std::make_shared<std::set<QString>>(); // on the server
    for (const auto& record : legacyRecords) {
        const auto stored = std::ranges::find(serverRecords, record.id, &ChallengeRecord::id);
        if (stored == serverRecords.end() || isOlder(*stored, record))
            missingIDs->insert(record.id);
    }
    if (missingIDs->empty()) return removeLegacyFolder(account.userID);

    for (const auto& record : legacyRecords) {
        if (!missingIDs->contains(record.id)) continue;
        const auto run = [this, &account, record, missingIDs](std::stop_token stop) -> Task<> {
            co_await send(account, record, stop);
            missingIDs->erase(record.id);
            if (missingIDs->empty()) removeLegacyFolder(account.userID);
        };
        account.challenges.add(
            {"Failed to migrate legacy challenge", run, record.id, record.updatedAt});
    }
}
