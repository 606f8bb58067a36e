#include "LiveConversation.h"

#include "CurrentInformationRequest.h"
#include "LivePrompts.h"
#include "base/Localized.h"

using namespace std::chrono_literals;
using Phase = GeminiLiveInteractionPhase;
using Speaker = GeminiLiveTranscriptSpeaker;
using Answer = AdaptiveBarQuickActionResponseState;

namespace {

constexpr auto thinkingIndicatorDelay = 800ms;
constexpr auto thinkingTimeLimit = 90s;
constexpr qsizetype longestKeptSpeech = 6000; // pieces of 20 ms
constexpr auto microphoneSilenceLimit = 2s;

}

LiveConversation::LiveConversation(LiveSessionState& state, Clock& clock,
    const LiveSessionInputs& inputs, LiveVoice& voice, LiveUsageTracker& usage,
    std::function<void()> userActed)
    : m_state(state)
    , m_inputs(inputs)
    , m_voice(voice)
    , m_usage(usage)
    , m_userActed(std::move(userActed))
    , m_transcripts(state, clock)
    , m_thinkingIndicator(clock, [this] { showWaiting(); })
    , m_thinkingTimeout(clock, [this] { giveUpWaiting(); })
    , m_microphoneLoss(clock, [this] { loseMicrophone(); })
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
    m_keptSpeech = std::nullopt;
    m_microphoneLoss.cancel();
    m_voice.reset();
}

void LiveConversation::forgetTalk()
{
    m_transcripts.reset();
    m_isWorthKeeping = false;
}

void LiveConversation::setPhase(Phase phase)
{
    // The next answer is under way: why the last one failed is past.
    const auto& notice = m_state.lastNotice();
    if (notice && notice->isForSession && phase != Phase::Listening)
        m_state.showMessage(std::nullopt);
    m_state.interactionPhase.set(phase);
}

void LiveConversation::userActed()
{
    keepTalk();
    m_userActed();
}

void LiveConversation::appendUserText(const QString& text)
{
    m_transcripts.appendChunk(text, Speaker::User);
    m_transcripts.completeEntry(Speaker::User);
}

void LiveConversation::sendCurrentScreenContext(const QString& reason) const
{
    const auto screen = m_inputs.screen.selectedScreen();
    if (const auto application = m_inputs.currentApplicationContextText(screen))
        m_turn.client->sendText(screenContextText(reason, *application));
}

// The microphone

void LiveConversation::setMicrophoneMuted(bool isMuted)
{
    const bool hasChanged = m_state.isMicrophoneMuted() != isMuted;
    m_state.isMicrophoneMuted.set(isMuted);
    if (hasChanged && m_state.isConnected()) {
        if (isMuted) {
            m_voice.forgetInterruption();
            m_state.isUserSpeechActive.set(false);
            m_usage.recordPushToTalkEnded();
        } else {
            interruptModelOutputLocally();
            m_usage.recordPushToTalkStarted();
        }
        m_userActed();
    }
    m_inputs.microphone.setMicrophoneMuted(isMuted || m_isScreenLocked);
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
        m_voice.forgetInterruption();
    }
    setMicrophoneMuted(isPaused);
    setPhase(Phase::Listening);
}

void LiveConversation::setScreenLocked(bool isLocked)
{
    m_isScreenLocked = isLocked;
    m_inputs.microphone.setMicrophoneMuted(isLocked || m_state.isMicrophoneMuted());
    if (!m_state.isConnected()) return;
    m_turn.isOutputSuppressed |= m_turn.isRunning; // half an answer is none
    if (!isLocked) return;
    stopVoice();
    setPhase(Phase::Listening);
}

void LiveConversation::onAudioActivityStart()
{
    if (mustKeepSpeech()) {
        if (!m_keptSpeech) m_keptSpeech = KeptSpeech{};
        m_keptSpeech->hasEnded = false;
        return;
    }
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_state.isUserSpeechActive.set(true);
    m_turn.client->sendActivityStart();
    m_turn.hasSentActivityStart = true;
    sendCurrentScreenContext("user speech started");
    startUserTurnListening();
}

void LiveConversation::onAudioData(const QByteArray& pcm16)
{
    if (mustKeepSpeech()) {
        if (!m_keptSpeech) m_keptSpeech = KeptSpeech{}; // it began before the connection was lost
        if (m_keptSpeech->pieces.size() < longestKeptSpeech) m_keptSpeech->pieces += pcm16;
        return;
    }
    if (!m_state.isConnected() || m_state.isLivePaused()) return;
    if (isPushToTalk() && !m_turn.hasSentActivityStart) return; // began on another connection
    m_turn.client->sendAudio(pcm16);
    m_state.sentAudioChunkCount.set(m_state.sentAudioChunkCount() + 1);
}

void LiveConversation::onAudioActivityEnd()
{
    if (mustKeepSpeech()) {
        m_state.isUserSpeechActive.set(false);
        if (m_keptSpeech) m_keptSpeech->hasEnded = true;
        return;
    }
    if (!m_state.isConnected() || !isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    if (!std::exchange(m_turn.hasSentActivityStart, false)) return;
    m_turn.client->sendActivityEnd();
    m_thinkingIndicator.schedule(thinkingIndicatorDelay);
}

void LiveConversation::sendKeptSpeech()
{
    const auto speech = std::exchange(m_keptSpeech, std::nullopt);
    if (!speech || speech->pieces.isEmpty() || !isPushToTalk()) return;
    onAudioActivityStart();
    for (const QByteArray& piece : speech->pieces) onAudioData(piece);
    if (speech->hasEnded) onAudioActivityEnd();
}

void LiveConversation::onAudioStreamEnd()
{
    if (!m_state.isConnected() || isPushToTalk()) return;
    m_state.isUserSpeechActive.set(false);
    m_turn.client->sendAudioStreamEnd();
}

void LiveConversation::onAudioSuppressed(double level, double seconds)
{
    m_state.suppressedEchoAudioChunkCount.set(m_state.suppressedEchoAudioChunkCount() + 1);
    if (m_voice.isInterruptedBy(level, seconds)) interruptModelOutputLocally();
}

// Comes all the time, also while muted, for as long as there is a microphone.
void LiveConversation::onAudioPowerLevel(double level)
{
    m_state.currentAudioPowerLevel.set(level);
    if (!m_state.hasMicrophone()) m_state.hasMicrophone.set(true);
    m_microphoneLoss.schedule(microphoneSilenceLimit);
}

void LiveConversation::loseMicrophone()
{
    m_state.hasMicrophone.set(false);
    m_state.currentAudioPowerLevel.set(0);
    if (isPushToTalk())
        onAudioActivityEnd();
    else
        onAudioStreamEnd(); // what was said until then can be answered
}

// The provider may go on: the rest of its answer is dropped.
void LiveConversation::interruptModelOutputLocally()
{
    if (!m_voice.isAudible() && m_state.interactionPhase() != Phase::Speaking) return;
    if (m_turn.isOutputActive) m_turn.isOutputSuppressed = true;
    stopVoice();
    setPhase(Phase::Listening);
}

void LiveConversation::startUserTurnListening()
{
    m_turn.isOver = false;
    if (!m_state.isConnected() || m_voice.isAudible()) return;
    m_userActed();
    setPhase(Phase::Listening);
    if (m_state.isUserSpeechActive()) // with the talk key; its end will tell
        m_thinkingIndicator.cancel();
    else
        m_thinkingIndicator.schedule(thinkingIndicatorDelay);
}

// Requests

void LiveConversation::beginRequest(RunningAnswer running, Phase phase)
{
    if (running == RunningAnswer::CutOff) cutOffRunningAnswer();
    m_turn.isOver = false;
    m_turn.isSearchExpected = phase == Phase::Searching;
    m_thinkingIndicator.cancel();
    setPhase(phase);
    waitOn();
}

void LiveConversation::cutOffRunningAnswer()
{
    stopVoice();
    m_turn.isOutputSuppressed = m_turn.isRunning;
    m_turn.requestedAnswer =
        m_turn.isRunning ? Answer::SuppressingPreviousOutput : Answer::AwaitingResponse;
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
    m_turn.isRunning = m_turn.isOutputActive = m_turn.isOutputSuppressed = false;
    m_turn.requestedAnswer = std::nullopt;
}

void LiveConversation::showWaiting()
{
    if (!m_state.isConnected() || m_voice.isAudible()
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
    m_turn.requestedAnswer = std::nullopt;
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
    return m_state.isLivePaused() || m_isScreenLocked || m_turn.isOutputSuppressed
        || m_turn.requestedAnswer == Answer::SuppressingPreviousOutput;
}

bool LiveConversation::acceptOutput()
{
    if (isOutputIgnored()) return false;
    if (m_turn.requestedAnswer == Answer::AwaitingResponse)
        m_turn.requestedAnswer = Answer::ReceivingResponse;
    return true;
}

void LiveConversation::handleModelAudio(const QByteArray& pcm16)
{
    m_turn.isOver = false;
    m_turn.isRunning = m_turn.isOutputActive = true;
    if (!m_state.isConnected() || !acceptOutput()) return;

    m_turn.isSearchExpected = false;
    cancelThinkingTimers();
    m_voice.play(pcm16);
    m_state.receivedAudioChunkCount.set(m_state.receivedAudioChunkCount() + 1);
    if (m_state.interactionPhase() != Phase::Speaking) setPhase(Phase::Speaking);
}

void LiveConversation::handleInputTranscript(const QString& text)
{
    if (m_state.isLivePaused()) return;
    if (m_voice.isAudible()) { // the model's own voice
        m_state.suppressedEchoAudioChunkCount.set(m_state.suppressedEchoAudioChunkCount() + 1);
        return;
    }
    if (!text.trimmed().isEmpty()) keepTalk();
    m_transcripts.appendChunk(text, Speaker::User);
    if (m_turn.client->isWebSearchAvailable() && looksLikeCurrentInformationRequest(text))
        m_turn.isSearchExpected = true;
    startUserTurnListening();
}

void LiveConversation::handleOutputTranscript(const QString& text)
{
    if (!m_turn.isOver) m_turn.isRunning = m_turn.isOutputActive = true;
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
    m_turn.isRunning = true;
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

bool LiveConversation::handleInterruption()
{
    dropVoice();
    return handleModelTurnComplete();
}

void LiveConversation::handleAnswerFailure(const QString& reason)
{
    m_state.showMessage(reason, true);
}

bool LiveConversation::handleModelTurnComplete()
{
    m_turn.isOver = true;
    m_turn.isSearchExpected = false;
    m_turn.isRunning = m_turn.isOutputActive = false;
    m_turn.isOutputSuppressed = m_state.isLivePaused();
    m_voice.forgetInterruption();
    m_transcripts.endModelText();
    if (m_state.isLivePaused()) return false;

    const bool isAnswerAwaited = awaitsRequestedAnswerAfterTurn();
    m_transcripts.completeEntry(Speaker::Gemini);
    if (isAnswerAwaited) return false;
    cancelThinkingTimers();
    if (m_state.isConnected()) setPhase(Phase::Listening);
    return true;
}

// The turn that ends may be the one before.
bool LiveConversation::awaitsRequestedAnswerAfterTurn()
{
    if (!m_turn.requestedAnswer) return false;
    const bool isAnswered = m_turn.requestedAnswer == Answer::ReceivingResponse;
    m_turn.requestedAnswer = isAnswered ? std::nullopt : std::optional(Answer::AwaitingResponse);
    return !isAnswered;
}

void LiveConversation::returnToListeningAfterNonSpokenOutput()
{
    const Phase phase = m_state.interactionPhase();
    if (!m_state.isConnected() || !m_turn.isOutputActive || m_voice.isPlaying()
        || (phase != Phase::Thinking && phase != Phase::Searching && phase != Phase::Speaking))
        return;
    cancelThinkingTimers();
    m_turn.isSearchExpected = false;
    setPhase(Phase::Listening);
}

// Playback

void LiveConversation::dropVoice()
{
    const auto unheard = m_voice.rest();
    m_voice.stop();
    if (m_turn.client) m_turn.client->sendVoiceStopped(unheard);
}

void LiveConversation::stopVoice()
{
    dropVoice();
    cancelThinkingTimers();
    m_turn.isSearchExpected = false;
}

void LiveConversation::onPlaybackActivityChanged(bool isActive)
{
    if (!m_voice.handleActivity(isActive)) return;
    if (isActive) {
        m_thinkingIndicator.cancel();
        if (m_state.isConnected() && m_state.interactionPhase() != Phase::Speaking)
            setPhase(Phase::Speaking);
    } else if (!m_turn.isOutputActive && m_state.interactionPhase() == Phase::Speaking) {
        setPhase(Phase::Listening);
    }
}

void LiveConversation::onPlaybackError(const QString& message)
{
    m_state.showMessage(localizedFormat("Live audio playback failed: %@", {message}));
    m_voice.handleFailure();
}
