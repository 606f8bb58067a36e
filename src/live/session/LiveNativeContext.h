#pragma once

#include "LiveConversation.h"
#include "LivePrompts.h"
#include "LiveSessionSettings.h"

// Puts into words what the program shows beside the conversation, for the model.
class LiveNativeContext {
public:
    LiveNativeContext(const LiveSessionState& state, const LiveSessionCallbacks& callbacks,
        const LiveTranscripts& transcripts, const GeminiQuillfernOverlayManager& guide,
        const GeminiLiveTodoOverlayManager& todo)
        : m_state(state)
        , m_callbacks(callbacks)
        , m_transcripts(transcripts)
        , m_guide(guide)
        , m_todo(todo)
    {
    }

    // The plan that was last set, by the model or from outside.
    std::optional<QString> latestTodoPlanSummaryText;

    LiveNativeState currentState() const;
    QString sessionTranscriptText() const { return m_transcripts.sessionText(); }
    QString actionCardText() const;
    // None when no plan is known.
    std::optional<QString> todoPlanText() const;
    QString currentTodoPlanSummaryText() const
    {
        return todoPlanText().value_or("No native todo plan is currently visible.");
    }

private:
    const LiveSessionState& m_state;
    const LiveSessionCallbacks& m_callbacks;
    const LiveTranscripts& m_transcripts;
    const GeminiQuillfernOverlayManager& m_guide;
    const GeminiLiveTodoOverlayManager& m_todo;
};
