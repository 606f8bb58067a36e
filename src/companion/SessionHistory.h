#pragma once

#include "bar/control/CompanionState.h"

// The live sessions that have ended. Changes nothing but the program's own list: who adds or
// removes an entry tells CompanionStorage, too.
class SessionHistory {
public:
    explicit SessionHistory(CompanionState& state) : m_entries(state.sessionHistoryEntries) { }

    const SessionHistoryEntries& entries() const { return m_entries(); }

    // False for an entry without content. One whose id is taken gets a new id in the older copy.
    bool add(const GeminiLiveSessionHistoryEntry& entry);
    bool remove(QUuid id);
    void replace(SessionHistoryEntries entries);
    void clear() { m_entries.set({}); }

private:
    PublishedBy<SessionHistory, SessionHistoryEntries>& m_entries;
};
