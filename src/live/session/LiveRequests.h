#pragma once

#include "LiveConversation.h"
#include "LiveNativeContext.h"

// What the user asks of the model without speaking: by typing, by a chip, by a button or a key.
class LiveRequests {
public:
    LiveRequests(const LiveSessionState& state, LiveConversation& conversation,
        const LiveNativeContext& context)
        : m_state(state)
        , m_conversation(conversation)
        , m_context(context)
    {
    }

    // These tell whether the request was sent.
    bool sendTypedPrompt(const QString& text);
    bool sendAdaptiveBarQuickAction(GeminiLiveAdaptiveBarQuickActionID id, const QString& label);

    void requestNextStep();
    void requestNextCard();

private:
    // Not while a connection that broke waits to be replaced.
    bool canSend() const;
    void sendSilentRequest(const QString& reason, QString (*textFor)(const LiveNativeState&));

    const LiveSessionState& m_state;
    LiveConversation& m_conversation;
    const LiveNativeContext& m_context;
};
