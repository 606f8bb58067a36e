#include "LiveSessionManager.h"

#include "base/Failure.h"
#include "base/Ids.h"
#include "base/Localized.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"

using Status = GeminiLiveSessionStatus;
using Phase = GeminiLiveInteractionPhase;
using SummaryState = GeminiLiveSessionSummaryState;

LiveSessionManager::LiveSessionManager(Services services, LiveSessionInputs inputs,
    LiveSessionDisplay& display, LiveSessionCompanion& companion)
    : m_services(std::move(services))
    , m_inputs(std::move(inputs))
    , m_companion(companion)
    , m_settings(m_state, m_companion, m_services.settings, m_services.standardProvider,
          m_inputs.preferredLanguages,
          {.restart = [this] { restartSession(); },
              .recordUserActivity = [this] { recordUserActivity(); }})
    , m_usage(m_state, m_services.clock, m_companion)
    , m_voice(m_state, m_services.clock, m_inputs.microphone, m_inputs.playback)
    , m_conversation(m_state, m_services.clock, m_inputs, m_voice, m_usage,
          {.userActed =
                  [this] {
                      m_opening.cancelGuideStart();
                      recordUserActivity();
                  },
              .userSpeaks = [this] { m_screen.followSpeech(); },
              .questionFollows = [this] { m_screen.prepareQuestion(); }})
    , m_context(m_settings, m_conversation.transcripts(), display)
    , m_screen(m_state, m_services.clock, m_inputs.screen, m_conversation)
    , m_requests(m_state, m_conversation, m_context)
    , m_opening(
          m_state, m_companion, m_settings, m_conversation, m_context, m_usage, m_services.clock)
    , m_screenAnalysis(m_state, m_services.clock, m_conversation, DelegatedWork::screenAnalysis)
    , m_deepThinking(m_state, m_services.clock, m_conversation, DelegatedWork::deepThinking)
    , m_workflowMemory(m_state, m_companion, m_services.clock)
    , m_setupText(m_state, m_settings, m_inputs, m_companion, m_services.challenges, m_context,
          m_usage, m_services.clock)
    , m_reconnect(m_state, m_usage, m_services.clock,
          {.isConnectionNeeded = [this] { return m_conversation.needsConnection(); },
              .connect = [this](auto handle,
                             std::stop_token stop) { return connectReplacement(handle, stop); },
              .reconnected = [this](bool isResumed) { completeReconnect(isResumed); },
              .giveUp =
                  [this](
                      std::exception_ptr reason) { endSessionAfterReconnectExhaustion(reason); }})
    , m_summarizer(m_state, m_services.clock, m_context, m_usage, m_services.clientContext,
          m_services.summarize, [this](const auto& result) { finishSummary(result); })
    , m_tools(m_state, display, m_companion, m_services.challenges, m_services.clientContext,
          m_usage, m_conversation, m_screen, m_summarizer, {m_screenAnalysis, m_deepThinking})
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
    , m_events(m_companion, m_usage, m_conversation, m_tools, m_deepThinking, m_opening,
          m_reconnect, m_summarizer)
{
}

LiveSessionManager::~LiveSessionManager()
{
    m_start.cancel();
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
    recordEnd("restarted", History::Record);
    m_start.start([this](std::stop_token stop) {
        tearDownLiveStreams();
        return startLiveSession(stop);
    });
    m_companion.deliver(); // before anything of the next session
}

Task<> LiveSessionManager::startLiveSession(std::stop_token stop)
{
    resetForStart();
    m_usage.reset(newUuidText());
    const QString instructions = m_settings.effectiveSessionContextText(); // may change meanwhile
    const auto setup = m_setupText.beginSession();
    try {
        auto connection =
            std::make_unique<LiveConnection>(m_services.makeClient(m_state.liveProvider(), setup));
        co_await connection->connect(m_services.clock, std::nullopt, stop);
        m_connection = std::move(connection);
        m_settings.setLoadedContextText(instructions);
        co_await m_screen.start(stop);
        co_await startMicrophone(stop);
        m_connection->throwIfLost();
    } catch (const Cancelled&) {
        if (stop.stop_requested()) throw;
        m_setupText.returnPrefix();
        tearDownLiveStreams();
        setStatus(Status::Disconnected);
        co_return;
    } catch (const std::exception& error) {
        failSession(error);
        co_return;
    }
    goLive(!setup.sessionContextText.isEmpty());
}

void LiveSessionManager::resetForStart()
{
    m_state.showMessage(std::nullopt);
    m_state.isConnectionLost.set(false);
    m_state.hasMicrophone.set(true);
    m_state.latestSessionSummary.set(std::nullopt);
    m_state.sessionSummaryState.set({});
    for (auto* counter : {&m_state.sentAudioChunkCount, &m_state.sentVideoFrameCount,
             &m_state.receivedAudioChunkCount, &m_state.suppressedEchoAudioChunkCount})
        counter->set(0);
    m_conversation.forgetTalk();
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
    const QDateTime begin = m_services.clock.now();
    for (const bool isLastTry : {false, true}) {
        try {
            co_return co_await m_inputs.microphone.start(setup, m_conversation, stop);
        } catch (const std::exception& error) {
            // Often only the device had not settled yet. But a sound server that doesn't answer has
            // taken its time.
            if (!isLastTry && begin.secsTo(m_services.clock.now()) < 2) {
                m_inputs.microphone.stop();
                continue;
            }
            qWarning("⚠️ %s", GeminiLiveMicrophoneStreamerError::failedToStart(error).what());
            m_state.hasMicrophone.set(false); // one can type
            co_return;
        }
    }
}

void LiveSessionManager::goLive(bool hasSetupContext)
{
    m_setupText.confirmSession();
    m_usage.recordSessionStarted(m_opening.currentTemplateAnalyticsProperties());
    beginLiveConnection();
    if (!m_state.isConnected()) return; // it was announced to end, once too often
    m_idleAutoEnd.schedule();
    // Opening the microphone counts as activity, which would cancel the nudge.
    m_opening.scheduleGuideStart(hasSetupContext);
    m_opening.scheduleStarterNudge();
}

// Connections

void LiveSessionManager::beginLiveConnection()
{
    m_conversation.beginConnection(&m_connection->client());
    m_conversation.setPhase(Phase::Listening);
    setStatus(Status::Connected);
    setMicrophoneMuted(m_state.isLivePaused()
        || (m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk
            && m_state.isMicrophoneMuted())); // else the talk key is still held
    m_connection->goLive(m_events);
    if (!m_conversation.hasConnection()) return; // what is kept waits for the next one
    m_screen.beginConnection(); // before what is kept, which is about it
    m_screenAnalysis.sendKept();
    m_deepThinking.sendKept();
    m_conversation.sendKeptSpeech(); // last, or a result would cut off its answer
}

// Leaves no connection behind when it fails.
Task<> LiveSessionManager::connectReplacement(std::optional<QString> handle, std::stop_token stop)
{
    m_conversation.loseConnection(); // what comes from now on waits for the next one
    const QString plan = m_context.currentTodoPlanSummaryText();
    co_await m_companion.lookForNews(stop);
    // A resumed model would go on with the old plan.
    if (m_context.currentTodoPlanSummaryText() != plan) handle = std::nullopt;
    const QString instructions = m_settings.effectiveSessionContextText(); // may change meanwhile
    const auto setup = m_setupText.forReplacement(
        handle ? LiveSetupText::Replacement::Resumed : LiveSetupText::Replacement::Fresh);
    if (stop.stop_requested()) throw Cancelled{}; // by somebody who was asked

    m_opening.cancel();
    m_conversation.beginConnection(nullptr);
    m_conversation.setPhase(Phase::Connecting);
    m_connection = nullptr;
    setStatus(Status::Connecting);

    auto connection =
        std::make_unique<LiveConnection>(m_services.makeClient(m_state.liveProvider(), setup));
    co_await connection->connect(m_services.clock, handle, stop);
    if (!handle) {
        m_settings.setLoadedContextText(instructions);
        m_reconnect.setResumptionHandle(std::nullopt); // of a talk that doesn't go on
    }
    m_connection = std::move(connection);
}

void LiveSessionManager::completeReconnect(bool isResumed)
{
    m_state.showMessage(std::nullopt);
    m_usage.recordReconnect();
    m_isNextConnectedSoundSuppressed = true;
    qInfo("ℹ️ %s reconnect succeeded mode=%s session_id=%s connection_id=%s",
        qPrintable(titleText(m_state.liveProvider())), isResumed ? "resume" : "fresh",
        qPrintable(m_usage.sessionID().value_or("nil")), qPrintable(m_connection->id));
    beginLiveConnection();
    if (!m_conversation.hasConnection()) return; // there will be another one
    const bool isAskedAgain = m_conversation.areWordsAwaited();
    if (m_conversation.takeMissingAnswer() && !isAskedAgain && !m_screenAnalysis.isUnderWay()
        && !m_deepThinking.isUnderWay())
        m_conversation.tellOfMissingAnswer();
    m_opening.resume();
}

void LiveSessionManager::endSessionAfterReconnectExhaustion(std::exception_ptr reason)
{
    const auto localSummary = m_summarizer.localSummary();
    m_state.isConnectionLost.set(true);
    try {
        std::rethrow_exception(reason);
    } catch (const std::exception& error) {
        if (!localSummary || !m_conversation.isWorthKeeping()) return failSession(error);
        qInfo("⚠️ Live reconnect exhausted (%s); ending session with saved memory: %s",
            qPrintable(nameOf(m_state.liveProvider())), qPrintable(loggedFailureText(error)));
        m_usage.recordSessionFailed(error);
    }
    m_summarizer.startAfterLostConnection(*localSummary);
    beginSummary();
}

// Summary

void LiveSessionManager::endSessionWithSummary()
{
    const bool areWordsAwaited = m_conversation.areWordsAwaited();
    if (!m_state.isActive() || !(m_conversation.isWorthKeeping() || areWordsAwaited)) return stop();
    if (areWordsAwaited) m_conversation.endSpeech();
    m_conversation.setMicrophoneMuted(true);
    cancelStart();
    m_reconnect.cancel();
    m_opening.cancel();
    m_idleAutoEnd.stop();
    m_conversation.silence();
    m_deepThinking.endPlanProtection();
    m_screen.prepareQuestion();
    beginSummary();
    if (!areWordsAwaited) return askForSummary();
    m_lastWords.start([this](std::stop_token stop) -> Task<> {
        co_await m_conversation.arrivalOfWords(stop);
        if (m_conversation.isWorthKeeping())
            askForSummary();
        else
            stopLiveSession("user_stopped", std::nullopt, History::Record);
    });
}

void LiveSessionManager::askForSummary()
{
    m_summarizer.start();
    if (QuillfernLiveClient* client = m_conversation.client())
        client->sendText(contextSupplementRequestText());
    else
        m_summarizer.supplementReceived(std::nullopt);
}

void LiveSessionManager::beginSummary()
{
    m_state.latestSessionSummary.set(std::nullopt);
    m_state.showMessage(std::nullopt);
    m_state.sessionSummaryState.set({.phase = SummaryState::Summarizing});
    m_conversation.setPhase(Phase::Thinking);
    setStatus(Status::Stopping);
}

void LiveSessionManager::finishSummary(const LiveSessionSummarizer::Result& result)
{
    m_state.latestSessionSummary.set(result.summary);
    if (result.updatesMemory) {
        m_workflowMemory.learn(*result.summary, m_settings.instructions().workflowID);
        if (!result.summary->profileFacts.empty())
            m_companion.onUserProfileFacts(
                result.summary->profileFacts, UserProfileProvenance::SessionSummary);
    }
    m_state.sessionSummaryState.set(result.summary
            ? SummaryState{.phase = SummaryState::Available}
            : SummaryState{.phase = SummaryState::Failed, .message = result.failureMessage});
    stopLiveSession(result.endReason, result.closingMessage, History::Record);
}

void LiveSessionManager::clearSessionSummary()
{
    // Nobody else would end a session that waited for its summary.
    if (m_state.status() == Status::Stopping) stop();
    m_state.latestSessionSummary.set(std::nullopt);
    m_state.sessionSummaryState.set({});
    if (!m_state.isActive()) m_conversation.forgetTalk();
}

// Stop

void LiveSessionManager::stop()
{
    stopLiveSession("user_stopped", std::nullopt, History::Record);
    m_companion.deliver(); // the program may be about to quit
}

void LiveSessionManager::finishEndingSession()
{
    if (m_state.status() == Status::Stopping) return stop();
    m_companion.deliver();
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
    m_setupText.returnPrefix();
}

void LiveSessionManager::stopLiveSession(
    const QString& endReason, std::optional<QString> message, History history)
{
    if (m_state.sessionSummaryState().phase == SummaryState::Summarizing)
        m_state.sessionSummaryState.set({});
    cancelStart();
    if (m_state.status() == Status::Disconnected) return;
    recordEnd(endReason, history);
    setStatus(Status::Stopping);
    tearDownLiveStreams();
    if (message) m_state.showMessage(message);
    setStatus(Status::Disconnected);
}

void LiveSessionManager::failSession(const std::exception& error)
{
    const QString message = failureText(error);
    qInfo("⚠️ Live session failed (%s): %s", qPrintable(nameOf(m_state.liveProvider())),
        qPrintable(loggedFailureText(error)));
    m_usage.recordSessionFailed(error);
    cancelStart();
    recordEnd("failed", History::Record);
    tearDownLiveStreams();
    m_state.showMessage(message);
    setStatus(Status::failed(message));
}

void LiveSessionManager::tearDownLiveStreams()
{
    m_idleAutoEnd.stop();
    m_lastWords.cancel();
    m_summarizer.cancel();
    m_reconnect.reset();
    m_opening.cancel();
    m_inputs.microphone.stop();
    m_screen.stop();
    m_inputs.playback.shutDown();
    m_inputs.playback.setListener(nullptr);
    m_conversation.end();
    m_connection = nullptr;
    m_screenAnalysis.forget();
    m_deepThinking.forget();
    m_deepThinking.endPlanProtection();
    m_usage.reset();

    m_state.currentAudioPowerLevel.set(0);
    m_state.isUserSpeechActive.set(false);
    m_state.isLivePaused.set(false);
    m_state.isMicrophoneMuted.set(true);
    m_settings.setLoadedContextText({});
    m_conversation.setPhase(Phase::Idle);
}

void LiveSessionManager::recordEnd(const QString& endReason, History history)
{
    const auto startedAt = m_usage.sessionStartedAt();
    const auto& summary = m_state.latestSessionSummary();
    const bool hasContent =
        (summary && summary->hasContent()) || !m_state.fullSessionTranscript().isEmpty();
    if (startedAt && hasContent && m_conversation.isWorthKeeping() && history == History::Record) {
        const QDateTime endedAt = m_services.clock.now();
        m_companion.onSessionHistoryEntry({.id = QUuid::createUuid(),
            .startedAt = *startedAt,
            .endedAt = endedAt,
            .durationSeconds = double(std::max<qint64>(0, startedAt->msecsTo(endedAt))) / 1000,
            .endReason = endReason,
            .summary = summary,
            .transcriptEntries = m_state.fullSessionTranscript().entries()});
    }
    m_usage.recordSessionEnded(endReason);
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

// What the user does

void LiveSessionManager::setLivePaused(bool isPaused)
{
    if (m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk)
        return setMicrophoneMuted(isPaused);
    if (!m_state.isConnected()) {
        // Between two connections the microphone is open. The first one opens it.
        const bool isBetween =
            m_state.isActive() && (m_state.isLivePaused() || !m_state.isMicrophoneMuted());
        m_state.isLivePaused.set(isBetween && isPaused);
        setMicrophoneMuted(!isBetween || isPaused);
        if (m_state.isLivePaused()) m_screen.forgetFrame();
        return;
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

void LiveSessionManager::setScreenLocked(bool isLocked)
{
    m_conversation.setScreenLocked(isLocked);
    if (!isLocked) m_screen.requestFrame();
}

void LiveSessionManager::recordUserActivity()
{
    if (!m_state.isActive()) return;
    m_opening.cancelStarterNudge();
    m_idleAutoEnd.schedule();
}
