#include "LiveSetupText.h"

#include "SetupContext.h"
#include "base/Text.h"

namespace {
const QString blankLine = "\n\n";
constexpr qsizetype continuityCharacters = 6000; // of the talk, its end
}

QuillfernLiveClientSetup LiveSetupText::beginSession()
{
    m_prefixInUse = std::exchange(oneTimeOpeningPrefix, std::nullopt);
    return setup(textAfter(m_prefixInUse));
}

void LiveSetupText::returnPrefix()
{
    auto prefix = std::exchange(m_prefixInUse, std::nullopt);
    if (!oneTimeOpeningPrefix) oneTimeOpeningPrefix = std::move(prefix);
}

QuillfernLiveClientSetup LiveSetupText::forReplacement(Replacement replacement) const
{
    QStringList parts;
    if (replacement == Replacement::Fresh) {
        LiveNativeState state = m_context.currentState();
        state.transcript = recentTranscriptPromptText(
            lastCharacters(m_context.sessionTranscriptText(), continuityCharacters));
        parts << textAfter(oneTimeOpeningPrefix) << reconnectContinuityText(state);
    }
    parts.removeAll(QString());
    auto result = setup(parts.join(blankLine));
    if (replacement == Replacement::Resumed) result.workflowID = std::nullopt;
    return result;
}

QuillfernLiveClientSetup LiveSetupText::setup(const QString& text) const
{
    return {.liveSessionID = m_usage.sessionID(),
        .modelName = resolvedModelName(m_state.liveProvider()),
        .responseLanguage = m_settings.resolvedResponseLanguage(),
        .sessionContextText = withoutMarks(text),
        .now = m_clock.now(),
        .workflowID = m_settings.instructions().workflowID,
        .activityDetectionMode = m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk
            ? GeminiLiveActivityDetectionMode::ClientManaged
            : GeminiLiveActivityDetectionMode::ServerAutomatic};
}

QString LiveSetupText::textAfter(const std::optional<QString>& openingPrefix) const
{
    QStringList parts;
    if (const auto profile = m_companion.userProfileText()) parts << *profile;
    const SessionInstructions instructions = m_settings.instructions();
    parts << sessionInstructionParts(m_settings.isSorvellaDemoModeEnabled, instructions.text);
    if (const auto memory =
            workflowMemoryContextText(m_state.workflowMemoryEntries(), instructions.workflowID))
        parts << *memory;
    if (const auto context = m_companion.workingContextText())
        parts << "Current quillfern working context:\n" + *context;
    if (const auto challenge = m_challenges.activeChallengeContextText())
        parts << "Active challenge progress:\n" + *challenge;
    return composeSetupContextText(
        parts.join(blankLine), m_inputs.screenVisibilityNote(), openingPrefix)
        .value_or(QString());
}
