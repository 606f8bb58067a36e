#include "GeminiLiveSessionHistoryEntry.h"

#include "base/Text.h"
#include "memory/TranscriptText.h"

namespace {

std::vector<GeminiLiveTranscriptEntry> normalizedTranscriptEntries(
    const std::vector<GeminiLiveTranscriptEntry>& entries)
{
    std::vector<GeminiLiveTranscriptEntry> result;
    for (const auto& entry : entries) {
        const bool mayBeTyped = entry.speaker == GeminiLiveTranscriptSpeaker::User;
        const QString text = mayBeTyped ? entry.text.trimmed() : cleanedTranscriptChunk(entry.text);
        if (!text.isEmpty()) result.push_back({qint64(result.size()) + 1, entry.speaker, text});
    }
    return result;
}

QString normalizedEndReason(const QString& reason)
{
    const QString words = reason.simplified().replace(' ', '_');
    return words.isEmpty() ? "unknown" : firstCharacters(words, 80);
}

}

bool GeminiLiveSessionHistoryEntry::hasContent() const
{
    return (summary && summary->hasContent()) || !transcriptEntries.empty();
}

std::optional<GeminiLiveSessionHistoryEntry> GeminiLiveSessionHistoryStore::normalizedEntry(
    GeminiLiveSessionHistoryEntry entry, std::set<QUuid>& usedIDs)
{
    if (entry.summary) entry.summary = entry.summary->normalized();
    entry.transcriptEntries = normalizedTranscriptEntries(entry.transcriptEntries);
    if (!entry.hasContent()) return std::nullopt;

    if (usedIDs.contains(entry.id)) entry.id = QUuid::createUuid();
    usedIDs.insert(entry.id);
    if (entry.endedAt < entry.startedAt) std::swap(entry.startedAt, entry.endedAt);
    if (!(entry.durationSeconds >= 0)) entry.durationSeconds = 0; // not a number either
    entry.endReason = normalizedEndReason(entry.endReason);
    return entry;
}
