#pragma once

#include "LiveNativeContext.h"
#include "LiveScreenSharing.h"

// What the user asks of the model without speaking: by typing, by a chip, by a button or a key.
// Also carries the results of delegated work into the conversation.
class LiveRequests {
public:
    struct Actions {
        std::function<void()> recordUserActivity;
        std::function<void()> cancelOpening;
        std::function<std::optional<QString>()> currentApplicationContextText;
    };

    LiveRequests(const LiveSessionState& state, LiveConversation& conversation,
        const LiveNativeContext& context, Actions actions)
        : m_state(state)
        , m_conversation(conversation)
        , m_context(context)
        , m_actions(std::move(actions))
    {
    }

    // These tell whether the request was sent.
    bool sendTypedPrompt(const QString& text);
    bool sendAdaptiveBarQuickAction(GeminiLiveAdaptiveBarQuickActionID id, const QString& label);
    bool sendDelegatedResult(const QString& text);
    // A note for the model, which doesn't wait for its answer.
    bool sendDelegatedStatus(const char* tag, const QString& text);

    void requestNextStep();
    void requestNextCard();

    // Tells the model ahead of a request what the user works in.
    void sendCurrentScreenContext(const QString& reason);

private:
    void sendSilentRequest(const QString& reason, QString (*textFor)(const LiveNativeState&));
    void noteActivity();

    const LiveSessionState& m_state;
    LiveConversation& m_conversation;
    const LiveNativeContext& m_context;
    const Actions m_actions;
};
