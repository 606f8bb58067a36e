#include "LiveSessionManager.h"

#include "SetupContext.h"
#include "base/Failure.h"

// How a live session is set up with the model, and kept connected.

using Status = GeminiLiveSessionStatus;
using Phase = GeminiLiveInteractionPhase;

namespace {
const QString blankLine = "\n\n";
}

QString LiveSessionManager::composedSessionInstructionsText() const
{
    QStringList parts;
    if (const auto profile = m_companion.userProfileText()) parts << *profile;
    parts << sessionInstructionParts(
        m_settings.isSorvellaDemoModeEnabled, m_state.sessionContextText());
    if (const auto memory = workflowMemoryContextText(
            m_state.workflowMemoryEntries(), m_state.sessionContextWorkflowID()))
        parts << *memory;
    if (const auto context = m_companion.workingContextText())
        parts << "Current quillfern working context:\n" + *context;
    if (const auto challenge = m_services.challenges.activeChallengeContextText())
        parts << "Active challenge progress:\n" + *challenge;
    return parts.join(blankLine);
}

std::optional<QString> LiveSessionManager::setupContextText(
    const std::optional<QString>& openingPrefix) const
{
    return composeSetupContextText(
        composedSessionInstructionsText(), m_inputs.screenVisibilityNote(), openingPrefix);
}

QuillfernLiveClientSetup LiveSessionManager::clientSetup(const std::optional<QString>& contextText,
    std::optional<GeminiLiveSessionWorkflowID> workflow) const
{
    return {.liveSessionID = m_usage.sessionID(),
        .modelName = resolvedModelName(m_state.liveProvider()),
        .responseLanguage = resolvedResponseLanguage(),
        .sessionContextText = contextText.value_or(QString()),
        .workflowID = workflow,
        .activityDetectionMode = m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk
            ? GeminiLiveActivityDetectionMode::ClientManaged
            : GeminiLiveActivityDetectionMode::ServerAutomatic};
}

QuillfernLiveClientSetup LiveSessionManager::nextSetup() const
{
    return clientSetup(setupContextText(oneTimeOpeningPrefixForNextSessionContextText),
        m_settings.setupWorkflowID());
}

// Leaves no connection behind when it fails.
Task<> LiveSessionManager::connectReplacement(std::optional<QString> handle, std::stop_token stop)
{
    const QString instructions = m_settings.effectiveSessionContextText(); // may change meanwhile
    std::optional<QString> contextText;
    if (!handle) {
        const auto setup = setupContextText(oneTimeOpeningPrefixForNextSessionContextText);
        const QString continuity = reconnectContinuityText(m_context.currentState());
        contextText = setup ? *setup + blankLine + continuity : continuity;
    }

    m_opening.cancel();
    m_events.forgetDelegatedWork();
    m_conversation.beginConnection(nullptr);
    m_conversation.setPhase(Phase::Connecting);
    m_connection = nullptr;
    setStatus(Status::Connecting);
    if (stop.stop_requested()) throw Cancelled{}; // by somebody who was told

    auto connection = std::make_unique<LiveConnection>(m_services.makeClient(m_state.liveProvider(),
        clientSetup(contextText, handle ? std::nullopt : m_settings.setupWorkflowID())));
    co_await connection->connect(handle, stop);
    if (!handle) m_settings.setLoadedContextText(instructions);
    m_connection = std::move(connection);
}

void LiveSessionManager::completeReconnect()
{
    const bool isResumed = m_connection->isResumed;
    m_state.showMessage(std::nullopt);
    m_usage.recordReconnect();
    m_isNextConnectedSoundSuppressed = true;
    qInfo("ℹ️ %s reconnect succeeded mode=%s session_id=%s connection_id=%s",
        qPrintable(titleText(m_state.liveProvider())), isResumed ? "resume" : "fresh",
        qPrintable(m_usage.sessionID().value_or("nil")), qPrintable(m_connection->id));
    beginLiveConnection();
}

void LiveSessionManager::endSessionAfterReconnectExhaustion(std::exception_ptr reason)
{
    const auto localSummary = m_summarizer.localSummary();
    try {
        std::rethrow_exception(reason);
    } catch (const std::exception& error) {
        if (!localSummary) return failSession(error);
        qInfo("⚠️ Live reconnect exhausted (%s); ending session with saved memory: %s",
            qPrintable(nameOf(m_state.liveProvider())), qPrintable(failureText(error)));
        m_usage.recordSessionFailed(error, m_state.interactionPhase());
    }
    m_summarizer.startAfterLostConnection(*localSummary);
    beginSummary();
}
