#include "LiveRequests.h"

#include "CurrentInformationRequest.h"

using Phase = GeminiLiveInteractionPhase;
using RunningAnswer = LiveConversation::RunningAnswer;

bool LiveRequests::sendTypedPrompt(const QString& text)
{
    const QString prompt = normalizedQuestion(text);
    if (prompt.isEmpty() || !m_state.isConnected() || m_state.isLivePaused()) return false;
    noteActivity();
    m_conversation.appendUserText(prompt);
    const bool needsSearch = m_conversation.client()->isWebSearchAvailable()
        && looksLikeCurrentInformationRequest(prompt);
    m_conversation.beginRequest(
        RunningAnswer::CutOff, needsSearch ? Phase::Searching : Phase::Thinking);
    sendCurrentScreenContext("typed prompt");
    m_conversation.client()->sendText(prompt);
    return true;
}

bool LiveRequests::sendAdaptiveBarQuickAction(
    GeminiLiveAdaptiveBarQuickActionID id, const QString& label)
{
    if (!m_state.isConnected()) return false;
    noteActivity();
    m_conversation.beginQuickAction();
    m_conversation.appendUserText(label);
    sendCurrentScreenContext("adaptive-bar quick action " + nameOf(id));
    m_conversation.client()->sendText(
        adaptiveBarQuickActionPrompt(id, label, m_context.currentState()));
    return true;
}

bool LiveRequests::sendDelegatedResult(const QString& text)
{
    if (text.isEmpty() || !m_state.isConnected()) return false;
    noteActivity();
    m_conversation.beginRequest(RunningAnswer::CutOff, Phase::Thinking);
    m_conversation.client()->sendText(text);
    return true;
}

bool LiveRequests::sendDelegatedStatus(const char* tag, const QString& text)
{
    const QString status = text.trimmed();
    if (status.isEmpty() || !m_state.isConnected()) return false;
    m_conversation.client()->sendText(QString::fromUtf8(tag) + "\n" + status);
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
    if (!m_state.isConnected()) return;
    noteActivity();
    m_conversation.beginRequest(RunningAnswer::Leave);
    sendCurrentScreenContext(reason);
    m_conversation.client()->sendText(textFor(m_context.currentState()));
}

void LiveRequests::sendCurrentScreenContext(const QString& reason)
{
    if (const auto application = m_actions.currentApplicationContextText())
        m_conversation.client()->sendText(screenContextText(reason, *application));
}

void LiveRequests::noteActivity()
{
    m_actions.recordUserActivity();
    m_actions.cancelOpening();
}
