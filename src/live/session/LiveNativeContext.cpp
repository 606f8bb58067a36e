#include "LiveNativeContext.h"

#include "SetupContext.h"

LiveNativeState LiveNativeContext::currentState() const
{
    return {.card = actionCardText(),
        .plan = currentTodoPlanSummaryText(),
        .transcript = recentTranscriptPromptText(m_transcripts.conversationText()),
        .contextStatus = m_state.sessionContextLoadStatusText()};
}

QString LiveNativeContext::actionCardText() const
{
    std::optional<QString> card;
    if (m_callbacks.adaptiveBarActionCardSummaryProvider)
        card = m_callbacks.adaptiveBarActionCardSummaryProvider();
    if (!card) card = m_guide.actionCardSummaryText();
    return card.value_or("No native action card is currently visible.");
}

std::optional<QString> LiveNativeContext::todoPlanText() const
{
    if (latestTodoPlanSummaryText) return latestTodoPlanSummaryText;
    const auto plan = m_todo.currentPlan();
    return plan && !plan->tasks.empty() ? std::optional(plan->summaryText()) : std::nullopt;
}
