#include "LiveConversation.h"

#include "CurrentInformationRequest.h"
#include "base/Localized.h"

using namespace std::chrono_literals;
using Phase = GeminiLiveInteractionPhase;
using Speaker = GeminiLiveTranscriptSpeaker;
using QuickAction = AdaptiveBarQuickActionResponseState;

namespace {

constexpr auto thinkingIndicatorDelay = 800ms;
constexpr auto thinkingTimeLimit = 90s;
constexpr auto postPlaybackTime = 900ms; // a room's echo outlasts the voice
constexpr auto playbackReportTime = 2s;
constexpr int modelAudioBytesPerSecond = 24000 * 2;

}

LiveConversation::LiveConversation(LiveSessionState& state, Clock& clock,
    LiveMicrophone& microphone, LivePlayback& playback, LiveUsageTracker& usage, Actions actions)
    : m_state(state)
    , m_clock(clock)
    , m_microphone(microphone)
    , m_playback(playback)
    , m_usage(usage)
    , m_actions(std::move(actions))
    , m_transcripts(state, clock)
    , m_thinkingIndicator(clock, [this] { showWaiting(); })
    , m_thinkingTimeout(clock, [this] { giveUpWaiting(); })
    , m_playbackWatchdog(clock, [this] { handleMissingPlaybackEnd(); })
    , m_postPlaybackWindow(clock, [this] { updateMicrophoneSuppression(); })
{
}

void LiveConversation::beginConnection(QuillfernLiveClient* client)
{
    cancelThinkingTimers();
    m_turn = {.client = client};
    m_transcripts.endModelText();
}

void LiveConversation::end()
{
    beginConnection(nullptr);
    m_playbackWatchdog.cancel();
    m_postPlaybackWindow.cancel();
    m_isPlaybackActive = m_isPlaybackExpected = m_isMicrophoneSuppressed = false;
    m_queuedAudioEnd = {};
    m_bargeIn.forget();
}

void LiveConversation::appendUserText(const QString& text)
{
    m_transcripts.appendChunk(text, Speaker::User);
    m_transcripts.completeEntry(Speaker::User);
}

// The microphone

void LiveConversation::setMicrophoneMuted(bool isMuted)
{
    const bool hasChanged = m_state.isMicrophoneMuted() != isMuted;
    m_state.isMicrophoneMuted.set(isMuted);
    if (hasChanged && m_state.isConnected()) {
        if (isMuted) {
            m_bargeIn.forget();
            m_state.isUserSpeechActive.set(false);
            m_usage.recordPushToTalkEnded();
        } else {
            if (isPushToTalk()) m_actions.cancelOpening();
            interruptModelOutputLocally();
            m_usage.recordPushToTalkStarted();
        }
        m_actions.recordUserActivity();
    }
    m_microphone.setMicrophoneMuted(isMuted);
}

void LiveConversation::setHandsFreePaused(bool isPaused)
{
    m_state.isLivePaused.set(isPaused);
    if (isPaused) {
        stopVoice();
        m_turn.isOutputSuppressed = true;
        m_state.isUserSpeechActive.set(false);
    } else {
        if (!m_turn.isOutputActive) m_turn.isOutputSuppressed = false;
        m_turn.isSearchExpected = false;
        m_bargeIn.forget();
    }
    setMicrophoneMuted(isPaused);
    setPhase(Phase::Listening);
}

void LiveConversation::onAudioActivityStart()
{
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_actions.cancelOpening();
    m_state.isUserSpeechActive.set(true);
    m_turn.client->sendActivityStart();
    m_turn.hasSentActivityStart = true;
    m_actions.sendCurrentScreenContext("user speech started");
    startUserTurnListening();
}

void LiveConversation::onAudioData(const QByteArray& pcm16)
{
    if (!m_state.isConnected() || m_state.isLivePaused()) return;
    if (isPushToTalk() && !m_turn.hasSentActivityStart) return; // began on another connection
    m_turn.client->sendAudio(pcm16);
    m_state.sentAudioChunkCount.set(m_state.sentAudioChunkCount() + 1);
}

void LiveConversation::onAudioActivityEnd()
{
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    if (std::exchange(m_turn.hasSentActivityStart, false)) m_turn.client->sendActivityEnd();
}

void LiveConversation::onAudioStreamEnd()
{
    if (!m_state.isConnected() || isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    m_turn.client->sendAudioStreamEnd();
}

// The user may speak over the model.
void LiveConversation::onAudioSuppressed(double level, double seconds)
{
    m_state.suppressedEchoAudioChunkCount.set(m_state.suppressedEchoAudioChunkCount() + 1);
    const bool mayInterrupt = m_state.isConnected() && !isPushToTalk()
        && !m_state.isMicrophoneMuted() && isVoiceAudible();
    if (!mayInterrupt)
        m_bargeIn.forget();
    else if (m_bargeIn.hears(level, seconds))
        interruptModelOutputLocally();
}

// The provider isn't told: it goes on, and the rest of its answer is dropped.
void LiveConversation::interruptModelOutputLocally()
{
    if (!isVoiceAudible() && m_state.interactionPhase() != Phase::Speaking) return;
    if (m_turn.isOutputActive) m_turn.isOutputSuppressed = true;
    stopVoice();
    setPhase(Phase::Listening);
}

void LiveConversation::startUserTurnListening()
{
    m_turn.isOver = false;
    if (!m_state.isConnected() || isVoiceAudible()) return;
    m_actions.recordUserActivity();
    setPhase(Phase::Listening);
    m_thinkingIndicator.schedule(thinkingIndicatorDelay);
}

// Requests

void LiveConversation::beginRequest(RunningAnswer running, Phase phase)
{
    if (running == RunningAnswer::CutOff) silence();
    m_turn.isOver = false;
    m_turn.isSearchExpected = phase == Phase::Searching;
    m_thinkingIndicator.cancel();
    setPhase(phase);
    waitOn();
}

void LiveConversation::beginQuickAction()
{
    const bool isRunning = isAnswering();
    stopVoice();
    m_turn.isOutputSuppressed = isRunning;
    m_turn.quickAction =
        isRunning ? QuickAction::SuppressingPreviousOutput : QuickAction::AwaitingResponse;
    beginRequest(RunningAnswer::Leave);
}

bool LiveConversation::isAnswering() const
{
    const Phase phase = m_state.interactionPhase();
    return m_turn.isOutputActive || m_isPlaybackActive || phase == Phase::Thinking
        || phase == Phase::Searching || phase == Phase::Speaking;
}

void LiveConversation::showProgress(Phase phase)
{
    setPhase(phase);
    waitOn();
}

void LiveConversation::waitOn() { m_thinkingTimeout.schedule(thinkingTimeLimit); }

void LiveConversation::silence()
{
    stopVoice();
    m_turn.isOutputActive = m_turn.isOutputSuppressed = false;
    m_turn.quickAction = std::nullopt;
}

void LiveConversation::showWaiting()
{
    if (!m_state.isConnected() || isVoiceAudible()
        || m_state.interactionPhase() != Phase::Listening)
        return;
    showProgress(m_turn.isSearchExpected ? Phase::Searching : Phase::Thinking);
}

void LiveConversation::giveUpWaiting()
{
    const Phase phase = m_state.interactionPhase();
    if (!m_state.isConnected() || (phase != Phase::Thinking && phase != Phase::Searching)) return;
    qInfo("⚠️ Gemini Live %s state timeout - no response received",
        phase == Phase::Thinking ? "thinking" : "searching");
    m_turn.quickAction = std::nullopt;
    m_turn.isSearchExpected = false;
    setPhase(Phase::Listening);
}

void LiveConversation::cancelThinkingTimers()
{
    m_thinkingIndicator.cancel();
    m_thinkingTimeout.cancel();
}

// The model

bool LiveConversation::isOutputIgnored() const
{
    return m_state.isLivePaused() || m_turn.isOutputSuppressed
        || m_turn.quickAction == QuickAction::SuppressingPreviousOutput;
}

bool LiveConversation::acceptOutput()
{
    if (isOutputIgnored()) return false;
    if (m_turn.quickAction == QuickAction::AwaitingResponse)
        m_turn.quickAction = QuickAction::ReceivingResponse;
    return true;
}

void LiveConversation::handleModelAudio(const QByteArray& pcm16)
{
    m_turn.isOver = false;
    m_turn.isOutputActive = true;
    if (!m_state.isConnected() || !acceptOutput()) return;

    m_turn.isSearchExpected = false;
    cancelThinkingTimers();
    m_postPlaybackWindow.cancel();
    setPlaybackActive(true);
    m_isPlaybackExpected = true;
    m_playback.enqueueAudio(pcm16);
    m_state.receivedAudioChunkCount.set(m_state.receivedAudioChunkCount() + 1);
    // Rounded up, or many short chunks would seem to end before they do.
    const std::chrono::milliseconds length(
        (pcm16.size() * 1000 + modelAudioBytesPerSecond - 1) / modelAudioBytesPerSecond);
    m_queuedAudioEnd = std::max(m_queuedAudioEnd, m_clock.now()).addDuration(length);
    watchPlayback();
    if (m_state.interactionPhase() != Phase::Speaking) setPhase(Phase::Speaking);
}

void LiveConversation::handleInputTranscript(const QString& text)
{
    if (m_state.isLivePaused()) return;
    if (isVoiceAudible()) { // the model's own voice
        m_state.suppressedEchoAudioChunkCount.set(m_state.suppressedEchoAudioChunkCount() + 1);
        return;
    }
    m_transcripts.appendChunk(text, Speaker::User);
    if (m_turn.client->isWebSearchAvailable() && looksLikeCurrentInformationRequest(text))
        m_turn.isSearchExpected = true;
    startUserTurnListening();
}

void LiveConversation::handleOutputTranscript(const QString& text)
{
    if (!m_turn.isOver) m_turn.isOutputActive = true;
    if (m_turn.isOver ? isOutputIgnored() : !acceptOutput()) return;
    if (traitsOf(m_state.liveProvider()).transcribesWholeWords)
        m_transcripts.appendChunk(text, Speaker::Gemini);
    else
        m_transcripts.appendModelDelta(text);
    if (m_turn.isOver || !m_state.isConnected()) return;
    m_turn.isSearchExpected = false;
    cancelThinkingTimers();
    if (m_state.interactionPhase() != Phase::Speaking) setPhase(Phase::Speaking);
}

void LiveConversation::handleModelProgress(GeminiLiveModelProgressKind kind)
{
    m_turn.isOver = false;
    const Phase phase = m_state.interactionPhase();
    if (!m_state.isConnected()
        || (phase != Phase::Listening && phase != Phase::Thinking && phase != Phase::Searching)
        || !acceptOutput())
        return;
    m_thinkingIndicator.cancel();
    if (kind == GeminiLiveModelProgressKind::SearchGrounding) {
        m_turn.isSearchExpected = false;
        setPhase(Phase::Searching);
    } else if (phase != Phase::Searching || m_turn.isSearchExpected) {
        // A search that only the user's words suggested turns into thinking.
        setPhase(Phase::Thinking);
    }
    waitOn();
}

void LiveConversation::handleInterruption()
{
    stopPlayback();
    handleModelTurnComplete();
}

bool LiveConversation::handleModelTurnComplete()
{
    m_turn.isOver = true;
    m_turn.isSearchExpected = false;
    m_turn.isOutputActive = false;
    m_turn.isOutputSuppressed = m_state.isLivePaused();
    m_bargeIn.forget();
    m_transcripts.endModelText();
    if (m_state.isLivePaused()) return false;

    const bool isAnswerAwaited = awaitsQuickActionAnswerAfterTurn();
    m_transcripts.completeEntry(Speaker::Gemini);
    if (isAnswerAwaited) return false;
    cancelThinkingTimers();
    if (m_state.isConnected()) setPhase(Phase::Listening);
    return true;
}

// The turn that ends may be the one before the chip's.
bool LiveConversation::awaitsQuickActionAnswerAfterTurn()
{
    if (!m_turn.quickAction) return false;
    const bool isAnswered = m_turn.quickAction == QuickAction::ReceivingResponse;
    m_turn.quickAction = isAnswered ? std::nullopt : std::optional(QuickAction::AwaitingResponse);
    return !isAnswered;
}

void LiveConversation::returnToListeningAfterNonSpokenOutput()
{
    const Phase phase = m_state.interactionPhase();
    if (!m_state.isConnected() || !m_turn.isOutputActive || m_isPlaybackActive
        || (phase != Phase::Thinking && phase != Phase::Searching && phase != Phase::Speaking))
        return;
    cancelThinkingTimers();
    m_turn.isSearchExpected = false;
    setPhase(Phase::Listening);
}

// Playback

void LiveConversation::stopPlayback()
{
    m_playback.stopPlayback();
    m_isPlaybackExpected = false;
    m_queuedAudioEnd = {};
    m_playbackWatchdog.cancel();
    m_postPlaybackWindow.cancel();
    setPlaybackActive(false);
}

void LiveConversation::stopVoice()
{
    stopPlayback();
    cancelThinkingTimers();
    m_bargeIn.forget();
    m_turn.isSearchExpected = false;
}

void LiveConversation::setPlaybackActive(bool isActive)
{
    m_isPlaybackActive = isActive;
    updateMicrophoneSuppression();
}

void LiveConversation::updateMicrophoneSuppression()
{
    if (m_isMicrophoneSuppressed == isVoiceAudible()) return;
    m_isMicrophoneSuppressed = isVoiceAudible();
    m_microphone.setAudioOutputSuppressionActive(m_isMicrophoneSuppressed);
}

// Providers send faster than the voice speaks, so the end of what is queued counts.
void LiveConversation::watchPlayback()
{
    const std::chrono::milliseconds rest(m_clock.now().msecsTo(m_queuedAudioEnd));
    m_playbackWatchdog.schedule(
        std::max<std::chrono::milliseconds>(playbackReportTime, rest + 500ms));
}

void LiveConversation::onPlaybackActivityChanged(bool isActive)
{
    if (!m_isPlaybackExpected) return;
    if (isActive) {
        m_postPlaybackWindow.cancel();
        m_thinkingIndicator.cancel();
        setPlaybackActive(true);
        watchPlayback();
        if (m_state.isConnected() && m_state.interactionPhase() != Phase::Speaking)
            setPhase(Phase::Speaking);
        return;
    }
    m_playbackWatchdog.cancel();
    if (!isPushToTalk() && !m_state.isMicrophoneMuted())
        m_postPlaybackWindow.schedule(postPlaybackTime);
    setPlaybackActive(false);
    if (!m_turn.isOutputActive && m_state.interactionPhase() == Phase::Speaking)
        setPhase(Phase::Listening);
}

// The end of the sound was never reported.
void LiveConversation::handleMissingPlaybackEnd()
{
    setPlaybackActive(false);
    if (m_state.isConnected() && m_state.interactionPhase() == Phase::Speaking)
        setPhase(Phase::Listening);
}

void LiveConversation::onPlaybackError(const QString& message)
{
    m_state.showMessage(localizedFormat("Live audio playback failed: %@", {message}));
    m_playbackWatchdog.cancel();
    setPlaybackActive(false);
}
