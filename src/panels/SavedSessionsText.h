#pragma once

#include "memory/SessionHistoryEntries.h"

// The live sessions that have ended, as JSON for the history page. A long history is tens of
// megabytes, so this is work for another thread. A saved session never changes: what was written of
// it before is taken over.
class SavedSessionsText {
public:
    SavedSessionsText() = default;
    // An empty list may be one that has not come yet.
    SavedSessionsText(const SessionHistoryEntries& entries, bool canClear,
        const SavedSessionsText& earlier, bool isLoading = false);

    const QByteArray& json() const { return m_json; }

private:
    struct Place {
        qsizetype start;
        qsizetype length;
    };

    QByteArray m_json;
    std::map<SessionHistoryEntries::value_type, Place> m_places;
};
