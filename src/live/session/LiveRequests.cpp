#include "LiveRequests.h"

#include "CurrentInformationRequest.h"
#include "base/Text.h"

using Phase = GeminiLiveInteractionPhase;
using RunningAnswer = LiveConversation::RunningAnswer;

bool LiveRequests::canSend() const
{
    return m_state.isConnected() && m_conversation.hasConnection();
}

bool LiveRequests::sendTypedPrompt(const QString& text)
{
    const QString prompt = normalizedQuestion(text);
    if (prompt.isEmpty() || !canSend() || m_state.isLivePaused()) return false;
    m_conversation.userAsks();
    m_conversation.appendUserText(prompt);
    const bool needsSearch = m_conversation.client()->isWebSearchAvailable()
        && looksLikeCurrentInformationRequest(prompt);
    m_conversation.beginRequest(
        RunningAnswer::CutOff, needsSearch ? Phase::Searching : Phase::Thinking);
    m_conversation.sendCurrentScreenContext("typed prompt");
    m_conversation.client()->sendText(withoutMarks(prompt)); // mails are pasted
    return true;
}

bool LiveRequests::sendAdaptiveBarQuickAction(
    GeminiLiveAdaptiveBarQuickActionID id, const QString& label)
{
    if (!canSend()) return false;
    m_conversation.userAsks();
    m_conversation.beginRequest(RunningAnswer::CutOff);
    m_conversation.appendUserText(label);
    m_conversation.sendCurrentScreenContext("adaptive-bar quick action " + nameOf(id));
    m_conversation.client()->sendText(
        adaptiveBarQuickActionPrompt(id, label, m_context.currentState()));
    return true;
}

void LiveRequests::requestNextStep()
{
    sendSilentRequest("next-step request", nextStepRequestText);
}

void LiveRequests::requestNextCard()
{
    sendSilentRequest("next-card request", nextCardRequestText);
}

void LiveRequests::sendSilentRequest(
    const QString& reason, QString (*textFor)(const LiveNativeState&))
{
    if (!canSend()) return;
    m_conversation.userAsks();
    m_conversation.beginRequest(RunningAnswer::Leave);
    m_conversation.sendCurrentScreenContext(reason);
    m_conversation.client()->sendText(textFor(m_context.currentState()));
}
