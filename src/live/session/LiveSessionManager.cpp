#include "LiveSessionManager.h"

#include "base/Failure.h"
#include "base/Ids.h"
#include "base/Localized.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"

using Status = GeminiLiveSessionStatus;
using Phase = GeminiLiveInteractionPhase;

LiveSessionManager::LiveSessionManager(Services services, LiveSessionInputs inputs,
    LiveSessionDisplay& display, LiveSessionCompanion& companion)
    : m_services(std::move(services))
    , m_inputs(std::move(inputs))
    , m_companion(companion)
    , m_settings(m_state, m_services.settings)
    , m_usage(m_services.clock,
          [this](const QString& name, const Json& properties) {
              m_companion.onUsageEvent(name, properties);
          })
    , m_conversation(m_state, m_services.clock, m_inputs.microphone, m_inputs.playback, m_usage,
          {.recordUserActivity = [this] { recordUserActivity(); },
              .cancelOpening = [this] { m_opening.cancelGuideStart(); },
              .sendCurrentScreenContext =
                  [this](const QString& reason) { m_requests.sendCurrentScreenContext(reason); }})
    , m_context(m_state, m_conversation.transcripts(), display)
    , m_screen(m_state, m_services.clock, m_inputs.screen,
          [this](const QByteArray& jpeg) { m_conversation.client()->sendVideoFrame(jpeg); })
    , m_requests(m_state, m_conversation, m_context,
          {.recordUserActivity = [this] { recordUserActivity(); },
              .cancelOpening = [this] { m_opening.cancelGuideStart(); },
              .currentApplicationContextText =
                  [this] {
                      return m_inputs.currentApplicationContextText(m_screen.selectedScreen());
                  }})
    , m_opening(
          m_state, m_companion, m_settings, m_conversation, m_context, m_usage, m_services.clock)
    , m_events(m_state, m_companion, m_services.clock, m_conversation, m_screen, display,
          m_services.challenges, m_usage, m_services.clientContext,
          {.connectionLost =
                  [this](const auto& error) {
                      m_opening.cancelStarterNudge();
                      m_reconnect.connectionLost(*m_connection, error);
                  },
              .connectionEnding =
                  [this](auto secondsLeft) {
                      m_opening.cancelStarterNudge();
                      m_reconnect.connectionEnding(secondsLeft);
                  },
              .resumptionHandleReceived =
                  [this](const QString& handle) { m_reconnect.setResumptionHandle(handle); },
              .supplementReceived =
                  [this](const auto& supplement) { m_summarizer.supplementReceived(supplement); }})
    , m_reconnect(m_state, m_usage, m_services.clock,
          {.connect = [this](auto handle,
                          std::stop_token stop) { return connectReplacement(handle, stop); },
              .reconnected = [this] { completeReconnect(); },
              .giveUp =
                  [this](
                      std::exception_ptr reason) { endSessionAfterReconnectExhaustion(reason); }})
    , m_summarizer(m_state, m_services.clock, m_context, m_usage, m_services.clientContext,
          m_services.summarize, [this](const auto& result) { finishSummary(result); })
    , m_idleAutoEnd(m_services.clock,
          {.isSessionActive = [this] { return m_state.isActive(); },
              .isBusy =
                  [this] {
                      return m_state.interactionPhase() != Phase::Listening
                          || (m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk
                              && !m_state.isMicrophoneMuted());
                  },
              .onIdleTimeout =
                  [this] {
                      stopLiveSession("auto_idle_timeout",
                          localized("Working session ended after 15 minutes without user activity "
                                    "to limit Gemini Live usage."),
                          History::Record);
                  },
              .onWarningRemainingSecondsChanged =
                  [this](std::optional<int> seconds) {
                      m_state.idleAutoEndWarningRemainingSeconds.set(seconds);
                  }})
{
}

LiveSessionManager::~LiveSessionManager()
{
    m_start.cancel();
    m_reconnect.cancel();
    if (m_state.status() != Status::Disconnected) tearDownLiveStreams();
}

// Start

void LiveSessionManager::start()
{
    if (m_state.isActive()) return;
    if (m_state.status() == Status::Stopping) stop();
    m_opening.beginSession(LiveSessionOpening::StarterNudge::Allowed);
    cancelStart();
    m_start.start([this](std::stop_token stop) { return startLiveSession(stop); });
}

void LiveSessionManager::restartSession()
{
    cancelStart();
    m_reconnect.cancel();
    m_opening.beginSession(LiveSessionOpening::StarterNudge::Suppressed);
    handOverSessionHistoryEntry("restarted");
    recordUsageSessionEnded("restarted");
    m_start.start([this](std::stop_token stop) {
        tearDownLiveStreams();
        return startLiveSession(stop);
    });
}

Task<> LiveSessionManager::startLiveSession(std::stop_token stop)
{
    if (!stop.stop_requested()) resetForStart();
    if (stop.stop_requested()) throw Cancelled{}; // by somebody who was told
    m_prefixOfStart = std::exchange(oneTimeOpeningPrefixForNextSessionContextText, std::nullopt);
    const QString instructions = m_settings.effectiveSessionContextText(); // may change meanwhile
    const auto contextText = setupContextText(m_prefixOfStart);
    m_usage.reset(newUuidText());
    try {
        auto connection = std::make_unique<LiveConnection>(m_services.makeClient(
            m_state.liveProvider(), clientSetup(contextText, m_settings.setupWorkflowID())));
        co_await connection->connect(std::nullopt, stop);
        m_connection = std::move(connection);
        m_settings.setLoadedContextText(instructions);
        co_await m_screen.start(stop);
        co_await startMicrophone(stop);
        m_connection->throwIfLost();
    } catch (const Cancelled&) {
        if (stop.stop_requested()) throw;
        returnOpeningPrefix();
        tearDownLiveStreams();
        setStatus(Status::Disconnected);
        co_return;
    } catch (const std::exception& error) {
        failSession(error);
        co_return;
    }
    goLive(contextText.has_value());
}

void LiveSessionManager::resetForStart()
{
    m_state.showMessage(std::nullopt);
    m_state.latestSessionSummary.set(std::nullopt);
    m_state.sessionSummaryState.set({});
    for (auto* counter : {&m_state.sentAudioChunkCount, &m_state.sentVideoFrameCount,
             &m_state.receivedAudioChunkCount, &m_state.suppressedEchoAudioChunkCount})
        counter->set(0);
    m_conversation.transcripts().reset();
    m_reconnect.setResumptionHandle(std::nullopt);
    setMicrophoneMuted(true); // the talk key may have been pressed in the meantime
    m_inputs.playback.setListener(&m_conversation);
    m_conversation.setPhase(Phase::Connecting);
    setStatus(Status::Connecting);
}

Task<> LiveSessionManager::startMicrophone(std::stop_token stop)
{
    const LiveMicrophone::Setup setup{
        .sampleRate = traitsOf(m_state.liveProvider()).microphoneSampleRate,
        .listeningMode = m_state.listeningMode()};
    try {
        co_await m_inputs.microphone.start(setup, m_conversation, stop);
        co_return;
    } catch (const std::exception&) {
        // Often only the device had not settled yet.
    }
    m_inputs.microphone.stop();
    try {
        co_await m_inputs.microphone.start(setup, m_conversation, stop);
    } catch (const std::exception& error) {
        throw GeminiLiveMicrophoneStreamerError::failedToStart(error);
    }
}

void LiveSessionManager::goLive(bool hasSetupContext)
{
    m_prefixOfStart = std::nullopt;
    m_usage.recordSessionStarted(
        m_opening.currentTemplateAnalyticsProperties(), [this] { return m_state.isActive(); });
    beginLiveConnection();
    if (!m_state.isConnected()) return; // somebody who was told has stopped it
    m_idleAutoEnd.schedule();
    // Opening the microphone counts as activity, which would cancel the nudge.
    m_opening.scheduleGuideStart(hasSetupContext);
    m_opening.scheduleStarterNudge();
}

void LiveSessionManager::beginLiveConnection()
{
    m_conversation.beginConnection(&m_connection->client());
    m_conversation.setPhase(Phase::Listening);
    const auto* const connection = m_connection.get();
    setStatus(Status::Connected);
    if (m_connection.get() != connection || !m_state.isConnected()) return;
    syncMicrophoneMuteWithListeningState();
    m_screen.requestFrame();
    m_connection->goLive(m_events);
}

// Stop

void LiveSessionManager::stop()
{
    stopLiveSession("user_stopped", std::nullopt, History::Record);
    m_companion.deliver(); // the program may be about to quit
}

void LiveSessionManager::discardSession()
{
    m_state.latestSessionSummary.set(std::nullopt);
    stopLiveSession("developer_discarded", std::nullopt, History::Discard);
    m_companion.deliver();
}

// A stopped start runs no more code of its own.
void LiveSessionManager::cancelStart()
{
    m_start.cancel();
    returnOpeningPrefix();
}

void LiveSessionManager::returnOpeningPrefix()
{
    auto prefix = std::exchange(m_prefixOfStart, std::nullopt);
    if (!oneTimeOpeningPrefixForNextSessionContextText)
        oneTimeOpeningPrefixForNextSessionContextText = std::move(prefix);
}

void LiveSessionManager::stopLiveSession(
    const QString& endReason, std::optional<QString> message, History history)
{
    if (m_state.sessionSummaryState().phase == GeminiLiveSessionSummaryState::Summarizing)
        m_state.sessionSummaryState.set({});
    cancelStart();
    m_reconnect.cancel();
    m_summarizer.cancel();
    if (m_state.status() == Status::Disconnected) return;
    if (history == History::Record) handOverSessionHistoryEntry(endReason);
    recordUsageSessionEnded(endReason);
    setStatus(Status::Stopping);
    tearDownLiveStreams();
    if (message) m_state.showMessage(message);
    setStatus(Status::Disconnected);
}

void LiveSessionManager::failSession(const std::exception& error)
{
    const QString message = failureText(error);
    qInfo("⚠️ Live session failed (%s): %s", qPrintable(nameOf(m_state.liveProvider())),
        qPrintable(message));
    m_usage.recordSessionFailed(error, m_state.interactionPhase());
    cancelStart();
    handOverSessionHistoryEntry("failed");
    recordUsageSessionEnded("failed");
    tearDownLiveStreams();
    m_state.showMessage(message);
    setStatus(Status::failed(message));
}

void LiveSessionManager::tearDownLiveStreams()
{
    m_idleAutoEnd.stop();
    m_summarizer.cancel();
    m_reconnect.reset();
    m_opening.cancel();
    m_inputs.microphone.stop();
    m_screen.stop();
    m_inputs.playback.shutDown();
    m_inputs.playback.setListener(nullptr);
    m_conversation.end();
    m_connection = nullptr;
    m_events.forgetDelegatedWork();
    m_events.endPlanHandoff();
    m_usage.reset();

    m_state.currentAudioPowerLevel.set(0);
    m_state.isUserSpeechActive.set(false);
    m_state.isLivePaused.set(false);
    m_state.isMicrophoneMuted.set(true);
    m_settings.setLoadedContextText({});
    m_conversation.setPhase(Phase::Idle);
}

void LiveSessionManager::setStatus(const Status& status)
{
    const Status previous = m_state.status();
    if (status == previous) return;
    const bool wasLive = previous == Status::Connected || previous == Status::Stopping;
    if (status == Status::Connected) {
        if (!std::exchange(m_isNextConnectedSoundSuppressed, false))
            m_inputs.sounds.playConnectedSound();
    } else if (wasLive && (status == Status::Disconnected || status.kind == Status::Failed)) {
        m_inputs.sounds.playEndedSound();
    }
    m_state.status.set(status);
}

void LiveSessionManager::handOverSessionHistoryEntry(const QString& endReason)
{
    if (!m_usage.sessionStartedAt()) return;
    const QDateTime startedAt = *m_usage.sessionStartedAt();
    const QDateTime endedAt = m_services.clock.now();
    const GeminiLiveSessionHistoryEntry entry{.id = QUuid::createUuid(),
        .startedAt = startedAt,
        .endedAt = endedAt,
        .durationSeconds = double(std::max<qint64>(0, startedAt.msecsTo(endedAt))) / 1000,
        .endReason = endReason,
        .summary = m_state.latestSessionSummary(),
        .transcriptEntries = m_state.fullSessionTranscript().entries()};
    const bool hasSummary = entry.summary && entry.summary->hasContent();
    if (hasSummary || !entry.transcriptEntries.empty()) m_companion.onSessionHistoryEntry(entry);
}

void LiveSessionManager::recordUsageSessionEnded(const QString& endReason)
{
    m_usage.recordSessionEnded(endReason,
        {.sentAudioChunks = m_state.sentAudioChunkCount(),
            .sentVideoFrames = m_state.sentVideoFrameCount(),
            .receivedAudioChunks = m_state.receivedAudioChunkCount(),
            .suppressedEchoAudioChunks = m_state.suppressedEchoAudioChunkCount()});
}

// Commands

void LiveSessionManager::applySessionContext(const QString& text,
    std::optional<GeminiLiveSessionWorkflowID> workflow,
    const LiveSessionSettings::SourceTemplate& source)
{
    const bool mustRestart = m_settings.applySessionContext(text, workflow, source);
    recordUserActivity();
    if (mustRestart) restartSession();
}

void LiveSessionManager::setCanSelectOpenAIRealtimeProvider(bool canSelect)
{
    if (m_settings.setCanSelectOpenAIRealtimeProvider(canSelect)) handleProviderChange();
}

void LiveSessionManager::selectLiveProvider(QuillfernLiveProvider provider)
{
    if (m_settings.selectLiveProvider(provider)) handleProviderChange();
}

void LiveSessionManager::handleProviderChange()
{
    m_reconnect.setResumptionHandle(std::nullopt);
    if (m_state.isActive()) restartSession();
}

void LiveSessionManager::setResponseLanguagePreference(GeminiResponseLanguagePreference preference)
{
    const bool hasChanged =
        m_settings.setResponseLanguagePreference(preference, m_inputs.preferredLanguages());
    if (hasChanged && m_state.isActive()) restartSession();
}

void LiveSessionManager::setLivePaused(bool isPaused)
{
    if (m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk)
        return setMicrophoneMuted(isPaused);
    if (!m_state.isConnected()) {
        m_state.isLivePaused.set(false);
        return setMicrophoneMuted(true);
    }
    if (isPaused == m_state.isLivePaused()) return;
    m_conversation.setHandsFreePaused(isPaused);
    if (isPaused) {
        m_opening.cancel();
        m_screen.forgetFrame();
    } else {
        m_screen.requestFrame();
        m_opening.scheduleStarterNudge();
    }
}

void LiveSessionManager::syncMicrophoneMuteWithListeningState()
{
    setMicrophoneMuted(
        m_state.isLivePaused() || m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk);
}

void LiveSessionManager::recordUserActivity()
{
    if (!m_state.isActive()) return;
    m_opening.cancelStarterNudge();
    m_idleAutoEnd.schedule();
}
