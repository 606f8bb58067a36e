#include "LiveTranscripts.h"

using Speaker = GeminiLiveTranscriptSpeaker;

void LiveTranscripts::reset()
{
    m_conversation.reset();
    m_session.reset();
    m_modelText.clear();
    publish();
}

void LiveTranscripts::appendChunk(const QString& text, Speaker speaker)
{
    const QDateTime now = m_clock.now(); // the same for both, or their ids could part
    m_conversation.appendChunk(text, speaker, now);
    m_session.appendChunk(text, speaker, now);
    publish();
}

void LiveTranscripts::appendModelDelta(const QString& delta)
{
    const auto& entries = m_session.entries();
    const bool isModelSpeaking =
        m_session.currentEntryID() && !entries.empty() && entries.back().speaker == Speaker::Gemini;
    if (!isModelSpeaking) m_modelText.clear();
    m_modelText += delta;
    appendChunk(m_modelText.trimmed(), Speaker::Gemini); // all of it, and no next piece
}

void LiveTranscripts::appendTypedText(const QString& text)
{
    const QDateTime now = m_clock.now();
    m_conversation.appendEntry(text, Speaker::User, now);
    m_session.appendEntry(text, Speaker::User, now);
    publish();
}

qint64 LiveTranscripts::reserveUserEntry()
{
    const QDateTime now = m_clock.now();
    m_conversation.reserveEntry(Speaker::User, now);
    return m_session.reserveEntry(Speaker::User, now);
}

void LiveTranscripts::insertUserChunk(const QString& text, qint64 entryID)
{
    const QDateTime now = m_clock.now();
    m_conversation.insertChunk(text, Speaker::User, entryID, now);
    m_session.insertChunk(text, Speaker::User, entryID, now);
    publish(Change::Anywhere);
}

void LiveTranscripts::completeEntry(Speaker speaker)
{
    const QDateTime now = m_clock.now();
    m_conversation.completeCurrentEntry(speaker, now);
    m_session.completeCurrentEntry(speaker, now);
    publish();
}

void LiveTranscripts::publish(Change change)
{
    const auto& all = m_session.displayEntries();
    LiveSessionTranscript transcript = m_state.fullSessionTranscript();
    const std::size_t earlierCount = all.empty() ? 0 : all.size() - 1;
    if (change == Change::Anywhere || transcript.earlierEntries->size() != earlierCount)
        transcript.earlierEntries = std::make_shared<LiveSessionTranscript::Entries>(
            all.begin(), all.begin() + std::ptrdiff_t(earlierCount));
    transcript.lastEntry = all.empty() ? std::nullopt : std::optional(all.back());

    m_state.fullSessionTranscript.set(std::move(transcript));
    m_state.inFlightTranscriptEntryID.set(m_conversation.currentEntryID());
    m_state.conversationTranscriptEntries.set(m_conversation.displayEntries());
    m_state.latestInputTranscript.set(m_conversation.transcriptText(Speaker::User));
    m_state.latestOutputTranscript.set(m_conversation.transcriptText(Speaker::Gemini));
}
