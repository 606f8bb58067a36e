#include "LiveSessionManager.h"

#include "SetupContext.h"
#include "base/Failure.h"
#include "base/Localized.h"

#include <cmath>

// How a live session is set up with the model, and kept connected.

using Status = GeminiLiveSessionStatus;
using Phase = GeminiLiveInteractionPhase;

namespace {

const QString blankLine = "\n\n";

QString textOf(std::exception_ptr failure)
{
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        return failureText(error);
    }
}

}

bool shouldFallBackToFreshConnection(std::exception_ptr afterResumeError)
{
    try {
        std::rethrow_exception(afterResumeError);
    } catch (const Cancelled&) {
        return false;
    } catch (const LiveSessionTokenProviderError&) {
        return false;
    } catch (const std::exception&) {
        return true;
    }
}

QString LiveSessionManager::composedSessionInstructionsText() const
{
    QStringList parts;
    if (userProfileGroundingTextForSetup) parts << *userProfileGroundingTextForSetup;
    parts << sessionInstructionParts(
        m_settings.isSorvellaDemoModeEnabled, m_state.sessionContextText());
    if (const auto memory = workflowMemoryContextText(
            m_state.workflowMemoryEntries(), m_state.sessionContextWorkflowID()))
        parts << *memory;
    if (workingContextTextForSetup)
        parts << "Current quillfern working context:\n" + *workingContextTextForSetup;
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

void LiveSessionManager::handleGoAway(std::optional<double> secondsLeft)
{
    if (!m_state.isActive()) return;
    if (secondsLeft && !std::isfinite(*secondsLeft)) secondsLeft = std::nullopt;
    const char* const format =
        "The Live provider is rotating this connection%@. Reconnecting automatically.";
    const QString title = titleText(m_state.liveProvider());
    QString when;
    if (secondsLeft) {
        secondsLeft = std::clamp(*secondsLeft, 0.0, 86400.0);
        when = localizedFormat(
            " in about %d seconds", " in about %d seconds", {QString::number(int(*secondsLeft))});
        qInfo("ℹ️ %s goAway received time_left_seconds=%s; scheduling reconnect with headroom.",
            qPrintable(title), qPrintable(QString::number(*secondsLeft, 'f', 1)));
    } else {
        qInfo("ℹ️ %s goAway received without time_left; scheduling reconnect with interruption "
              "delay.",
            qPrintable(title));
    }
    m_state.showMessage(localizedFormat(format, format, {when}));
    m_opening.cancelStarterNudge();
    m_reconnect.connectionEnding(secondsLeft);
}

void LiveSessionManager::handleConnectionLoss(const QuillfernLiveClientError& error)
{
    if (!m_state.isConnected()) return;
    const QString message = QString::fromUtf8(error.what());
    if (m_connection->isResumed
        && (message.contains("code: 1007", Qt::CaseInsensitive)
            || message.contains("invalid argument", Qt::CaseInsensitive))) {
        qInfo("⚠️ %s resumed connection closed with invalid argument; clearing resumption handle "
              "and retrying fresh. error=%s",
            qPrintable(titleText(m_state.liveProvider())), qPrintable(message));
        m_resumptionHandle = std::nullopt;
        m_connection->isResumed = false;
    }
    m_state.showMessage(localized("Live connection interrupted. Reconnecting automatically."));
    m_opening.cancelStarterNudge();
    m_reconnect.connectionLost(std::make_exception_ptr(error));
}

Task<> LiveSessionManager::performReconnect(std::stop_token stop)
{
    if (!m_state.isActive()) co_return;
    // Audio that the provider detects by itself doesn't survive a resumption there.
    const bool canResume = m_state.liveProvider() != QuillfernLiveProvider::Gemini
        || m_state.listeningMode() != GeminiLiveListeningMode::HandsFree;
    if (m_resumptionHandle && !canResume) {
        qInfo("ℹ️ %s skipping session resumption because hands-free audio cannot resume safely; "
              "reconnecting fresh with saved continuity context.",
            qPrintable(titleText(m_state.liveProvider())));
        m_resumptionHandle = std::nullopt;
    }

    std::exception_ptr failure;
    bool needsFreshConnection = !m_resumptionHandle;
    if (m_resumptionHandle) {
        logReconnectAttempt("resume");
        try {
            co_await connectReplacement(m_resumptionHandle, stop);
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
        needsFreshConnection = failure && shouldFallBackToFreshConnection(failure);
        if (needsFreshConnection)
            m_state.showMessage(
                localized("Gemini Live resume failed. Starting a fresh Live connection."));
    }
    if (needsFreshConnection) {
        failure = nullptr;
        m_resumptionHandle = std::nullopt;
        logReconnectAttempt("fresh");
        try {
            co_await connectReplacement(std::nullopt, stop);
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
    }
    if (failure) {
        m_reconnect.cancel(); // this job, which ends the session and itself
        endSessionAfterReconnectExhaustion(failure);
    } else {
        completeReconnect();
    }
}

// Leaves no connection behind when it fails.
Task<> LiveSessionManager::connectReplacement(std::optional<QString> handle, std::stop_token stop)
{
    std::optional<QString> contextText;
    if (!handle) {
        const auto setup = setupContextText(oneTimeOpeningPrefixForNextSessionContextText);
        const QString continuity = reconnectContinuityText(m_context.currentState());
        contextText = setup ? *setup + blankLine + continuity : continuity;
    }

    m_opening.cancelGuideStart();
    m_events.forgetDelegatedWork();
    m_conversation.beginConnection(nullptr);
    m_conversation.setPhase(Phase::Connecting);
    m_connection = nullptr;
    setStatus(Status::Connecting);
    if (stop.stop_requested()) throw Cancelled{}; // by somebody who was told

    auto connection = std::make_unique<LiveConnection>(m_services.makeClient(m_state.liveProvider(),
        clientSetup(contextText, handle ? std::nullopt : m_settings.setupWorkflowID())));
    co_await connection->connect(handle, stop);
    m_connection = std::move(connection);
}

void LiveSessionManager::completeReconnect()
{
    const bool isResumed = m_connection->isResumed;
    if (!isResumed)
        m_settings.markContextLoaded(
            setupContextText(oneTimeOpeningPrefixForNextSessionContextText).has_value());
    m_state.showMessage(std::nullopt);
    m_reconnect.reconnected();
    m_usage.recordReconnect();
    m_isNextConnectedSoundSuppressed = true;
    qInfo("ℹ️ %s reconnect succeeded mode=%s session_id=%s connection_id=%s",
        qPrintable(titleText(m_state.liveProvider())), isResumed ? "resume" : "fresh",
        qPrintable(m_usage.sessionID().value_or("nil")), qPrintable(m_connection->id));
    beginLiveConnection();
}

void LiveSessionManager::endSessionAfterReconnectExhaustion(std::exception_ptr reason)
{
    const auto localSummary = localFallbackSessionSummary();
    if (!localSummary) return failSession(reason);
    try {
        std::rethrow_exception(reason);
    } catch (const std::exception& error) {
        qInfo("⚠️ Live reconnect exhausted (%s); ending session with saved memory: %s",
            qPrintable(nameOf(m_state.liveProvider())), qPrintable(failureText(error)));
        m_usage.recordSessionFailed(error, m_state.interactionPhase());
    }
    m_summarizer.startAfterLostConnection(*localSummary);
    beginSummary();
}

void LiveSessionManager::logReconnectAttempt(const char* type, std::exception_ptr error) const
{
    const QString title = titleText(m_state.liveProvider());
    if (error)
        qInfo("⚠️ %s reconnect attempt type: %s, error: %s", qPrintable(title), type,
            qPrintable(textOf(error)));
    else
        qInfo("ℹ️ %s reconnect attempt type: %s", qPrintable(title), type);
}

void LiveSessionManager::debugForceReconnect(const QString& source)
{
    const auto ignore = [](const QString& reason) {
        qInfo("⚠️ Gemini Live debug force reconnect ignored: %s", qPrintable(reason));
    };
    if (m_state.liveProvider() != QuillfernLiveProvider::Gemini)
        return ignore("current provider is " + nameOf(m_state.liveProvider()));
    if (!m_state.isConnected()) return ignore("status is " + m_state.status().titleText());
    if (m_reconnect.isUnderWay()) return ignore("a reconnect is already scheduled.");
    qInfo("ℹ️ Gemini Live debug force reconnect requested source=%s session_id=%s "
          "has_resumption_handle=%s connection_id=%s",
        qPrintable(source), qPrintable(m_usage.sessionID().value_or("nil")),
        m_resumptionHandle ? "true" : "false", qPrintable(m_connection->id));
    m_reconnect.reconnectNow([this, source, sessionID = m_usage.sessionID().value_or("nil")] {
        qInfo("ℹ️ Gemini Live debug force reconnect completed source=%s session_id=%s "
              "final_status=%s",
            qPrintable(source), qPrintable(sessionID), qPrintable(m_state.status().titleText()));
    });
}
