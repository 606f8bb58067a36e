#include "LiveNativeContext.h"

#include "SetupContext.h"

LiveNativeState LiveNativeContext::currentState() const
{
    return {.card = actionCardText(),
        .plan = currentTodoPlanSummaryText(),
        .transcript = recentTranscriptPromptText(m_transcripts.conversationText()),
        .contextStatus = m_settings.instructionsStatusText(),
        .isPlanUnderWay = todoPlanText().has_value()};
}
