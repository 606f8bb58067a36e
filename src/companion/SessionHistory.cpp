#include "SessionHistory.h"

bool SessionHistory::add(const GeminiLiveSessionHistoryEntry& entry)
{
    std::set<QUuid> usedIDs;
    auto added = GeminiLiveSessionHistoryStore::normalizedEntry(entry, usedIDs);
    if (!added) return false;

    auto next = entries();
    for (auto& other : next) {
        if (other->id != added->id) continue;
        auto copy = *other;
        copy.id = QUuid::createUuid();
        other = std::make_shared<const GeminiLiveSessionHistoryEntry>(std::move(copy));
    }
    const auto place = std::ranges::find_if(
        next, [&](const auto& other) { return other->endedAt <= added->endedAt; });
    next.insert(place, std::make_shared<const GeminiLiveSessionHistoryEntry>(std::move(*added)));
    m_entries.set(std::move(next));
    return true;
}

bool SessionHistory::remove(QUuid id)
{
    auto next = entries();
    if (!std::erase_if(next, [&](const auto& entry) { return entry->id == id; })) return false;
    m_entries.set(std::move(next));
    return true;
}

void SessionHistory::replace(SessionHistoryEntries entries)
{
    if (entries != m_entries()) m_entries.set(std::move(entries));
}
