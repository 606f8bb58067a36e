#pragma once

#include "LiveSessionState.h"
#include "memory/GeminiLiveConversationTranscriptStore.h"

// What was said, kept twice: the last few entries to read along, and the whole session for its
// history. Publishes both.
class LiveTranscripts {
public:
    LiveTranscripts(LiveSessionState& state, Clock& clock) : m_state(state), m_clock(clock) { }

    void reset();
    // A piece of speech, or the whole text of the entry so far.
    void appendChunk(const QString& text, GeminiLiveTranscriptSpeaker speaker);
    // For a provider whose pieces may break words: they are put together first.
    void appendModelDelta(const QString& delta);
    void appendTypedText(const QString& text);
    // The place of what the user has just said, and words for it, whatever has followed since.
    qint64 reserveUserEntry();
    void insertUserChunk(const QString& text, qint64 entryID);
    bool isBeingSpoken(qint64 entryID) const { return m_session.currentEntryID() == entryID; }
    void completeEntry(GeminiLiveTranscriptSpeaker speaker);
    // Later deltas belong to another text.
    void endModelText() { m_modelText.clear(); }

    QString conversationText() const { return m_conversation.transcriptText(); }
    QString sessionText() const { return m_session.transcriptText(); }

private:
    enum class Change { AtTheEnd, Anywhere };
    void publish(Change change = Change::AtTheEnd);

    LiveSessionState& m_state;
    Clock& m_clock;
    GeminiLiveConversationTranscriptStore m_conversation{
        {.maximumEntryCount = 10, .maximumEntryCharacterCount = 420}};
    GeminiLiveConversationTranscriptStore m_session{{}};
    QString m_modelText;
};
