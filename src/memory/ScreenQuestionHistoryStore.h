#pragma once

#include "memory/ScreenQuestionHistoryEntry.h"

// The entries of one thread of work, newest first.
struct ScreenQuestionHistoryThreadGroup {
    QUuid id;
    QString titleText; // of the newest entry
    std::vector<ScreenQuestionHistoryEntry> entries;

    // Without entries, long ago: such a group comes last.
    QDateTime latestAskedAt() const
    {
        return entries.empty() ? QDateTime(QDate(1, 1, 1), QTime(0, 0), Qt::UTC)
                               : entries.front().askedAt;
    }

    bool operator==(const ScreenQuestionHistoryThreadGroup&) const = default;
};

// Rules for screen questions. Every list returned is clean: newest first, with unique
// ids and at most 200 entries.
namespace ScreenQuestionHistoryStore {

using Entries = std::vector<ScreenQuestionHistoryEntry>;

Entries normalizedEntries(const Entries& entries);
Entries appending(const ScreenQuestionHistoryEntry& entry, const Entries& entries);
// Of two entries with one id or one content the primary list's stays.
Entries mergedEntries(const Entries& primary, const Entries& secondary);
std::vector<ScreenQuestionHistoryThreadGroup> threadGroups(const Entries& entries);

}
