#pragma once

#include "base/Ids.h"
#include "memory/GeminiLiveSessionSummary.h"
#include "memory/GeminiLiveTranscriptEntry.h"

// A live session that has ended.
struct GeminiLiveSessionHistoryEntry {
    QUuid id;
    QDateTime startedAt;
    QDateTime endedAt;
    double durationSeconds = 0;
    QString endReason;
    std::optional<GeminiLiveSessionSummary> summary;
    std::vector<GeminiLiveTranscriptEntry> transcriptEntries; // oldest first

    bool hasContent() const;

    static void fields(auto& self, auto&& field)
    {
        field("id", self.id);
        field("startedAt", self.startedAt);
        field("endedAt", self.endedAt);
        field("durationSeconds", self.durationSeconds);
        field("endReason", self.endReason);
        field("summary", self.summary);
        field("transcriptEntries", self.transcriptEntries);
    }
    bool operator==(const GeminiLiveSessionHistoryEntry&) const = default;
};

namespace GeminiLiveSessionHistoryStore {

// A cleaned entry, or none when it has no content. `usedIDs` belongs to the list that is being
// cleaned: an entry whose id another one took gets a new id.
std::optional<GeminiLiveSessionHistoryEntry> normalizedEntry(
    GeminiLiveSessionHistoryEntry entry, std::set<QUuid>& usedIDs);

}
