#include "GeminiLiveConversationTranscriptStore.h"

#include "memory/TranscriptText.h"

#include <QStringList>

using Speaker = GeminiLiveTranscriptSpeaker;
using Entries = GeminiLiveConversationTranscriptStore::Entries;

const Entries& GeminiLiveConversationTranscriptStore::appendChunk(
    const QString& text, Speaker speaker, const QDateTime& now)
{
    const QString chunk = transcriptPiece(text);
    if (chunk.isEmpty()) return m_displayEntries;
    const bool continues = continuesLastEntry(chunk, speaker, now);
    addChunk(chunk, speaker, continues ? m_entries.back().id : m_nextEntryID++, now);
    return m_displayEntries;
}

void GeminiLiveConversationTranscriptStore::appendEntry(
    const QString& text, Speaker speaker, const QDateTime& now)
{
    const QString whole = text.trimmed();
    if (whole.isEmpty()) return;
    addChunk(whole, speaker, m_nextEntryID++, now);
    m_displayEntries.back().text = shortened(whole);
    completeCurrentEntry(speaker, now);
}

qint64 GeminiLiveConversationTranscriptStore::reserveEntry(Speaker speaker, const QDateTime& now)
{
    const bool isAtIt = m_currentEntryID && m_entries.back().speaker == speaker
        && isLastEntryNewest() && isSoonAfter(m_lastChunkDates.at(speaker), now);
    return isAtIt ? *m_currentEntryID : m_nextEntryID++;
}

void GeminiLiveConversationTranscriptStore::insertChunk(
    const QString& text, Speaker speaker, qint64 entryID, const QDateTime& now)
{
    const QString chunk = transcriptPiece(text);
    if (!chunk.isEmpty()) addChunk(chunk, speaker, entryID, now);
}

void GeminiLiveConversationTranscriptStore::addChunk(
    const QString& chunk, Speaker speaker, qint64 entryID, const QDateTime& now)
{
    auto entry = std::ranges::lower_bound(m_entries, entryID, {}, &GeminiLiveTranscriptEntry::id);
    const auto index = entry - m_entries.begin();
    if (entry == m_entries.end()) {
        if (m_currentEntryID) completeCurrentEntry(m_entries.back().speaker, now);
        m_currentEntryID = entryID;
    }
    if (entry != m_entries.end() && entry->id == entryID) {
        entry->text = mergedTranscriptText(entry->text, chunk);
    } else {
        entry = m_entries.insert(entry, {entryID, speaker, chunk.trimmed()});
        m_displayEntries.insert(m_displayEntries.begin() + index, *entry);
    }
    m_displayEntries[index].text =
        shortened(normalizedTranscriptTerms(withoutSpacesInChinese(entry->text)));
    if (qsizetype(m_entries.size()) > m_limits.maximumEntryCount) {
        m_entries.erase(m_entries.begin());
        m_displayEntries.erase(m_displayEntries.begin());
    }
    m_lastChunkDates[speaker] = now;
    if (!m_currentEntryID) m_lastCompletionDates[speaker] = now;
}

const Entries& GeminiLiveConversationTranscriptStore::completeCurrentEntry(
    Speaker speaker, const QDateTime& now)
{
    if (m_currentEntryID && m_entries.back().speaker == speaker) {
        m_currentEntryID.reset();
        m_lastCompletionDates[speaker] = now;
    }
    return m_displayEntries;
}

bool GeminiLiveConversationTranscriptStore::continuesLastEntry(
    const QString& chunk, Speaker speaker, const QDateTime& now) const
{
    if (m_entries.empty() || m_entries.back().speaker != speaker) return false;
    const auto& dates = m_currentEntryID ? m_lastChunkDates : m_lastCompletionDates;
    const bool isSoon = isSoonAfter(dates.at(speaker), now);
    const bool repeatsEntry = repeatsTranscriptText(m_entries.back().text, chunk);
    // Services repeat the whole text of an entry that has just ended.
    return m_currentEntryID ? isSoon || repeatsEntry
                            : isSoon && repeatsEntry && isLastEntryNewest();
}

bool GeminiLiveConversationTranscriptStore::isSoonAfter(
    const QDateTime& date, const QDateTime& now) const
{
    return date.msecsTo(now) <= m_limits.newSegmentIdleGap.count();
}

// None is reserved behind it.
bool GeminiLiveConversationTranscriptStore::isLastEntryNewest() const
{
    return m_entries.back().id + 1 == m_nextEntryID;
}

QString GeminiLiveConversationTranscriptStore::shortened(const QString& text) const
{
    return tailTruncatedTranscriptText(text, m_limits.maximumEntryCharacterCount);
}

QString GeminiLiveConversationTranscriptStore::transcriptText(Speaker speaker) const
{
    QStringList texts;
    for (const auto& entry : m_displayEntries)
        if (entry.speaker == speaker) texts += entry.text;
    return texts.join('\n');
}

QString GeminiLiveConversationTranscriptStore::transcriptText() const
{
    return ::transcriptText(m_displayEntries);
}
