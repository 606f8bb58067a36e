#include "SessionHistoryEntries.h"

SessionHistoryEntries normalizedSessionHistory(
    std::vector<GeminiLiveSessionHistoryEntry> entries, const SessionHistoryEntries& known)
{
    std::map<QUuid, SessionHistoryEntries::value_type> knownByID;
    for (const auto& entry : known) knownByID.emplace(entry->id, entry);

    std::set<QUuid> usedIDs;
    SessionHistoryEntries result;
    for (auto& entry : entries) {
        auto normalized = GeminiLiveSessionHistoryStore::normalizedEntry(std::move(entry), usedIDs);
        if (!normalized) continue;
        const auto same = knownByID.find(normalized->id);
        result.push_back(same != knownByID.end() && *same->second == *normalized
                ? same->second
                : std::make_shared<const GeminiLiveSessionHistoryEntry>(std::move(*normalized)));
    }
    std::ranges::stable_sort(
        result, std::greater(), [](const auto& entry) { return entry->endedAt; });
    return result;
}
