#include "GeminiLiveConversationTranscriptStore.h"

#include "memory/TranscriptText.h"

#include <QStringList>

using Speaker = GeminiLiveTranscriptSpeaker;
using Entries = GeminiLiveConversationTranscriptStore::Entries;

const Entries& GeminiLiveConversationTranscriptStore::appendChunk(
    const QString& text, Speaker speaker, const QDateTime& now)
{
    const QString chunk = sanitizedTranscriptChunk(text);
    if (chunk.isEmpty()) return m_displayEntries;

    if (continuesLastEntry(chunk, speaker, now)) {
        setLastText(mergedTranscriptText(m_entries.back().text, chunk));
    } else {
        if (m_currentEntryID) completeCurrentEntry(m_entries.back().speaker, now);
        m_currentEntryID = m_nextEntryID++;
        m_entries.push_back({*m_currentEntryID, speaker, {}});
        m_displayEntries.push_back(m_entries.back());
        setLastText(chunk);
        if (qsizetype(m_entries.size()) > m_limits.maximumEntryCount) {
            m_entries.erase(m_entries.begin());
            m_displayEntries.erase(m_displayEntries.begin());
        }
    }
    m_lastChunkDates[speaker] = now;
    if (!m_currentEntryID) m_lastCompletionDates[speaker] = now;
    return m_displayEntries;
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
    const bool isSoon = dates.at(speaker).msecsTo(now) <= m_limits.newSegmentIdleGap.count();
    const bool repeatsEntry = chunk.startsWith(m_entries.back().text);
    // Services repeat the whole text of an entry that has just ended.
    return m_currentEntryID ? isSoon || repeatsEntry : isSoon && repeatsEntry;
}

void GeminiLiveConversationTranscriptStore::setLastText(const QString& text)
{
    m_entries.back().text = text;
    m_displayEntries.back().text = tailTruncatedTranscriptText(
        normalizedTranscriptTerms(text), m_limits.maximumEntryCharacterCount);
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
