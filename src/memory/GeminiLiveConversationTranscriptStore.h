#pragma once

#include "memory/GeminiLiveTranscriptEntry.h"

#include <QDateTime>

#include <chrono>
#include <limits>

// Turns the stream of transcript chunks into entries, one for each stretch of speech.
class GeminiLiveConversationTranscriptStore {
public:
    struct Limits {
        qsizetype maximumEntryCount // at least 1
            = std::numeric_limits<qsizetype>::max();
        // Shortens what is displayed, not what is kept.
        qsizetype maximumEntryCharacterCount = std::numeric_limits<qsizetype>::max();
        // After a longer pause the same speaker begins a new entry.
        std::chrono::milliseconds newSegmentIdleGap{3500};

        bool operator==(const Limits&) const = default;
    };
    using Entries = std::vector<GeminiLiveTranscriptEntry>;

    explicit GeminiLiveConversationTranscriptStore(Limits limits) : m_limits(limits) { }

    // Both return the display entries.
    const Entries& appendChunk(
        const QString& text, GeminiLiveTranscriptSpeaker speaker, const QDateTime& now);
    const Entries& completeCurrentEntry(GeminiLiveTranscriptSpeaker speaker, const QDateTime& now);
    // A whole entry that was written, not spoken. It stays as it is.
    void appendEntry(
        const QString& text, GeminiLiveTranscriptSpeaker speaker, const QDateTime& now);

    // For words that may come after those that follow them: the id of the entry that the speaker
    // is still at, or of one that is not there until it gets a chunk. Ids keep the entries' order.
    qint64 reserveEntry(GeminiLiveTranscriptSpeaker speaker, const QDateTime& now);
    void insertChunk(const QString& text, GeminiLiveTranscriptSpeaker speaker, qint64 entryID,
        const QDateTime& now);

    void reset() { *this = GeminiLiveConversationTranscriptStore(m_limits); }

    // As merged from the chunks, oldest first.
    const Entries& entries() const { return m_entries; }
    // The same, corrected and shortened for reading.
    const Entries& displayEntries() const { return m_displayEntries; }
    // The entry that is still being spoken.
    std::optional<qint64> currentEntryID() const { return m_currentEntryID; }

    QString transcriptText(GeminiLiveTranscriptSpeaker speaker) const;
    QString transcriptText() const;

    bool operator==(const GeminiLiveConversationTranscriptStore&) const = default;

private:
    using Dates = std::map<GeminiLiveTranscriptSpeaker, QDateTime>;

    bool continuesLastEntry(
        const QString& chunk, GeminiLiveTranscriptSpeaker speaker, const QDateTime& now) const;
    bool isSoonAfter(const QDateTime& date, const QDateTime& now) const;
    bool isLastEntryNewest() const;
    void addChunk(const QString& chunk, GeminiLiveTranscriptSpeaker speaker, qint64 entryID,
        const QDateTime& now);
    QString shortened(const QString& text) const;

    Limits m_limits;
    Entries m_entries;
    Entries m_displayEntries; // kept up to date, or a long session would cost more at every chunk
    std::optional<qint64> m_currentEntryID; // none, or the last entry's
    qint64 m_nextEntryID = 1;
    Dates m_lastChunkDates;
    Dates m_lastCompletionDates;
};
