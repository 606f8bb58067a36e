#pragma once

#include "LiveConversation.h"
#include "LivePrompts.h"
#include "LiveSessionDisplay.h"
#include "LiveSessionSettings.h"

// Puts into words what the program shows beside the conversation, for the model.
class LiveNativeContext {
public:
    LiveNativeContext(const LiveSessionSettings& settings, const LiveTranscripts& transcripts,
        const LiveSessionDisplay& display)
        : m_settings(settings)
        , m_transcripts(transcripts)
        , m_display(display)
    {
    }

    LiveNativeState currentState() const;
    const LiveSessionSettings& settings() const { return m_settings; }
    QString sessionTranscriptText() const { return m_transcripts.sessionText(); }
    QString actionCardText() const
    {
        return m_display.cardText().value_or("No native action card is currently visible.");
    }
    // None when no plan is known.
    std::optional<QString> todoPlanText() const { return m_display.planText(); }
    QString currentTodoPlanSummaryText() const
    {
        return todoPlanText().value_or("No native todo plan is currently visible.");
    }

private:
    const LiveSessionSettings& m_settings;
    const LiveTranscripts& m_transcripts;
    const LiveSessionDisplay& m_display;
};
