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
constexpr auto microphoneSilenceLimit = 2s;

QString missingAnswerText() { return localized("No answer came. Try again."); }

}

LiveConversation::LiveConversation(LiveSessionState& state, Clock& clock,
    const LiveSessionInputs& inputs, LiveVoice& voice, LiveUsageTracker& usage, Actions actions)
    : m_state(state)
    , m_inputs(inputs)
    , m_voice(voice)
    , m_usage(usage)
    , m_actions(std::move(actions))
    , m_transcripts(state, clock)
    , m_heard(m_transcripts, clock)
    , m_speech(state, clock,
          {.begun = [this] { beginSpeechWithKey(); },
              .ended = [this] { endSpeechWithKey(); },
              .sent = [this](const QByteArray& pcm16) { return hearSentSpeech(pcm16); }})
    , m_thinkingIndicator(clock,
          [this] {
              if (!m_voice.isAudible() && m_state.interactionPhase() == Phase::Listening)
                  showWaiting();
          })
    , m_thinkingTimeout(clock, [this] { giveUpWaiting(); })
    , m_afterAnswer(clock, [] {})
    , m_microphoneLoss(clock, [this] { loseMicrophone(); })
{
}

void LiveConversation::beginConnection(QuillfernLiveClient* client)
{
    cancelThinkingTimers();
    m_turn = {.client = client};
    m_speech.beginConnection(client);
    m_heard.reset();
    m_transcripts.endModelText();
}

void LiveConversation::loseConnection(Loss loss)
{
    m_isAnswerMissing |= loss == Loss::Sudden && isQuestionOpen();
    m_speech.loseConnection();
}

bool LiveConversation::isAnswerAwaited() const
{
    const Phase phase = m_state.interactionPhase();
    // Behind the end of a turn only work that goes on elsewhere is waited for.
    return m_turn.requestedAnswer || m_thinkingIndicator.isPending()
        || (!m_turn.isOver && (phase == Phase::Thinking || phase == Phase::Searching));
}

bool LiveConversation::isQuestionOpen() const
{
    if (m_turn.requestedAnswer && m_turn.requestedAnswer != Answer::ReceivingResponse) return true;
    if (!isAnswerAwaited() || m_turn.isOutputActive || m_turn.hasShown) return false;
    const auto& last = m_state.fullSessionTranscript().lastEntry;
    return m_heard.areAwaited() || (last && last->speaker == Speaker::User);
}

void LiveConversation::tellOfMissingAnswer()
{
    // Nobody misses the invitation to speak.
    if (m_isWorthKeeping && !isAnswerAwaited()) handleAnswerFailure(missingAnswerText());
}

bool LiveConversation::needsConnection() const
{
    return m_speech.hasConnection()
        && (areWordsAwaited() || isAnswerAwaited() || m_turn.isRunning || m_turn.isWorkGoingOn
            || m_afterAnswer.isPending());
}

void LiveConversation::end()
{
    beginConnection(nullptr);
    m_speech.endSession();
    m_isAnswerMissing = false;
    m_microphoneLoss.cancel();
    m_voice.stop();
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
    m_actions.userActed();
}

void LiveConversation::userAsks()
{
    userActed();
    // A click may have opened the microphone and left it so. What was said since ends here.
    if (m_speech.isActivityOpen()) setMicrophoneMuted(true);
    m_speech.endActivity();
    m_speech.holdTalkKey(false);
    m_speech.forgetSent(); // said again, it would pass for this question
}

void LiveConversation::appendUserText(const QString& text)
{
    if (m_heard.areAwaited()) m_heard.holdPlace();
    m_transcripts.appendTypedText(text);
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
        m_speech.holdTalkKey(!isMuted);
        if (m_speech.isTalkKeyHeld()) noteSpeech();
        yieldToTalkKey();
        m_actions.userActed();
    } else if (hasChanged) {
        stopVoice(); // of the last connection
        m_speech.holdTalkKey(!isMuted);
    }
    muteMicrophone();
}

void LiveConversation::muteMicrophone()
{
    m_inputs.microphone.setMicrophoneMuted(m_state.isMicrophoneMuted() || m_isScreenLocked);
    if (isAtRest()) m_speech.forgetSent(); // nobody waits for an answer to it any more
}

// The voice of an answer would close the microphone to whoever holds the key.
void LiveConversation::yieldToTalkKey()
{
    if (!m_speech.isTalkKeyHeld() || !m_turn.isRunning || m_turn.isOutputSuppressed) return;
    m_turn.isOutputSuppressed = true;
    stopVoice();
    setPhase(Phase::Listening);
}

void LiveConversation::setHandsFreePaused(bool isPaused)
{
    m_state.isLivePaused.set(isPaused);
    m_turn.requestedAnswer = std::nullopt; // it may have come and gone in the pause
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
    muteMicrophone();
    if (!m_state.isConnected()) return;
    m_turn.isOutputSuppressed |= m_turn.isRunning; // half an answer is none
    if (isLocked) stopVoice();
    m_turn.requestedAnswer = std::nullopt; // it may have come and gone meanwhile
    setPhase(Phase::Listening);
}

void LiveConversation::noteSpeech()
{
    const auto& message = m_state.lastErrorMessage();
    if (message && *message == missingAnswerText()) m_state.showMessage(std::nullopt);
    m_actions.userSpeaks();
}

void LiveConversation::beginSpeechWithKey()
{
    sendCurrentScreenContext("user speech started");
    m_transcripts.completeEntry(Speaker::Gemini); // it may have waited for a search
    m_heard.beginSpeech();
    m_actions.userActed();
    startUserTurnListening();
}

bool LiveConversation::hearSentSpeech(const QByteArray& pcm16)
{
    const int sampleRate = traitsOf(m_state.liveProvider()).microphoneSampleRate;
    const bool isVoice = !m_voice.isAudible() && m_heard.hearSound(pcm16, sampleRate);
    if (isVoice || m_speech.isActivityOpen()) noteSpeech();
    return isVoice;
}

void LiveConversation::endSpeechWithKey()
{
    m_heard.endSpeech();
    expectAnswerToSpeech();
}

void LiveConversation::onAudioSuppressed(double level, double seconds)
{
    m_state.suppressedEchoAudioChunkCount.set(m_state.suppressedEchoAudioChunkCount() + 1);
    if (!m_voice.isInterruptedBy(level, seconds)) return;
    m_heard.beginSpeech();
    noteSpeech();
    interruptModelOutputLocally();
}

// Comes all the time, also while muted here, for as long as there is a microphone and the desktop
// hasn't muted it.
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
    endSpeech();
}

void LiveConversation::endSpeech()
{
    m_speech.endActivity(); // only one of the two belongs to the mode
    m_speech.endStream();
}

// The provider may go on: the rest of its answer is dropped.
void LiveConversation::interruptModelOutputLocally()
{
    if (!m_voice.isAudible() && m_state.interactionPhase() != Phase::Speaking) return;
    if (m_turn.isOutputActive) m_turn.isOutputSuppressed = true;
    stopVoice();
    if (m_state.isConnected()) setPhase(Phase::Listening);
}

void LiveConversation::startUserTurnListening()
{
    if (!m_state.isConnected() || m_voice.isAudible()) return;
    setPhase(Phase::Listening);
    expectAnswerToSpeech();
}

void LiveConversation::expectAnswerToSpeech()
{
    m_turn.isOver = false;
    m_thinkingIndicator.schedule(thinkingIndicatorDelay); // shows nothing while they go on
}

// What the provider has heard

void LiveConversation::handleUtteranceStart()
{
    if (m_state.isMicrophoneMuted()) return m_turn.client->sendAudioStreamEnd(); // they crossed
    m_speech.setUtteranceOpen(true);
    startUserTurnListening();
}

void LiveConversation::handleUtteranceEnd(const QString& id)
{
    m_heard.endSpeech(id);
    m_speech.setUtteranceOpen(false);
    expectAnswerToSpeech();
}

void LiveConversation::handleInputTranscript(const QString& text)
{
    if (!text.trimmed().isEmpty()) handleWords(text, m_heard.addPiece(text));
}

void LiveConversation::handleUtteranceTranscript(const QString& id, const QString& text)
{
    const auto words = m_heard.addUtterance(id, text);
    if (!text.trimmed().isEmpty()) handleWords(text, words);
}

// A sentence that goes on is heard when it is whole: a model that is resumed knows no half.
void LiveConversation::forgetHeardSpeech()
{
    if (m_speech.isUnderWay())
        m_speech.forgetSentUntil(m_heard.endOfLastSpeech());
    else
        m_speech.forgetSent();
}

// They are never an echo, nor said in a pause: then the microphone sends nothing.
void LiveConversation::handleWords(const QString& text, HeardWords::Words words)
{
    userActed();
    const bool isNew = words == HeardWords::Words::New;
    if (isNew)
        forgetHeardSpeech();
    else
        m_speech.forgetSentUntil(m_heard.endOfLastSpeech());
    if (m_turn.isRunning || m_state.isLivePaused() || (m_turn.isOver && !isNew)) return;
    if (m_turn.client->isWebSearchAvailable() && looksLikeCurrentInformationRequest(text))
        m_turn.isSearchExpected = true;
    if (isNew) startUserTurnListening();
}

// Requests

void LiveConversation::beginRequest(RunningAnswer running, Phase phase)
{
    if (running == RunningAnswer::CutOff) cutOffRunningAnswer();
    if (!m_turn.isRunning) m_turn.requestedAnswer = Answer::AwaitingResponse;
    m_turn.isOver = false;
    m_turn.isSearchExpected = phase == Phase::Searching;
    m_thinkingIndicator.cancel();
    showProgress(phase);
    m_actions.questionFollows();
}

void LiveConversation::cutOffRunningAnswer()
{
    stopVoice();
    m_turn.isOutputSuppressed = m_turn.isRunning;
    if (m_turn.isRunning) m_turn.requestedAnswer = Answer::SuppressingPreviousOutput;
}

void LiveConversation::showProgress(Phase phase)
{
    if (!m_speech.isUnderWay() && !m_state.isLivePaused()) setPhase(phase);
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
    if (!m_state.isConnected() || m_isScreenLocked) return;
    showProgress(m_turn.isSearchExpected ? Phase::Searching : Phase::Thinking);
}

void LiveConversation::giveUpWaiting()
{
    const Phase phase = m_state.interactionPhase();
    if (!m_state.isConnected() || (phase != Phase::Thinking && phase != Phase::Searching)) return;
    qInfo("⚠️ Gemini Live %s state timeout - no response received",
        phase == Phase::Thinking ? "thinking" : "searching");
    m_turn.requestedAnswer = std::nullopt;
    m_turn.isSearchExpected = m_turn.isWorkGoingOn = false;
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
    return isAtRest() || m_turn.isOutputSuppressed
        || m_turn.requestedAnswer == Answer::SuppressingPreviousOutput;
}

bool LiveConversation::acceptOutput()
{
    if (isOutputIgnored()) return false;
    if (m_turn.requestedAnswer == Answer::AwaitingResponse)
        m_turn.requestedAnswer = Answer::ReceivingResponse;
    return true;
}

// An answer that the program didn't ask for is one to speech, noticed here or not.
void LiveConversation::holdPlaceOfQuestion()
{
    if (m_turn.isRunning || m_turn.isWorkGoingOn) return;
    if (!m_turn.requestedAnswer || m_heard.areAwaited()) m_heard.holdPlace();
}

void LiveConversation::runTurn()
{
    holdPlaceOfQuestion();
    m_turn.isOver = m_turn.isWorkGoingOn = false;
    m_turn.isRunning = true;
    yieldToTalkKey();
}

void LiveConversation::handleModelAudio(const QByteArray& pcm16)
{
    runTurn();
    m_turn.isOutputActive = true;
    if (!m_state.isConnected() || !acceptOutput()) return;

    m_turn.isSearchExpected = false;
    cancelThinkingTimers();
    m_speech.forgetSent();
    m_voice.play(pcm16);
    m_state.receivedAudioChunkCount.set(m_state.receivedAudioChunkCount() + 1);
    if (m_state.interactionPhase() != Phase::Speaking) setPhase(Phase::Speaking);
}

void LiveConversation::handleOutputTranscript(const QString& text)
{
    holdPlaceOfQuestion();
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
    runTurn();
    if (!m_state.isConnected() || !acceptOutput()) return;
    const Phase phase = m_state.interactionPhase();
    const bool isSearch = kind == GeminiLiveModelProgressKind::SearchGrounding;
    if (phase == Phase::Speaking) {
        m_turn.isSearchExpected |= isSearch; // to be shown if the voice ends first
        return;
    }
    m_thinkingIndicator.cancel();
    if (isSearch) m_turn.isSearchExpected = false;
    // A search that only the user's words suggested turns into thinking.
    const bool isSearching = isSearch || (phase == Phase::Searching && !m_turn.isSearchExpected);
    showProgress(isSearching ? Phase::Searching : Phase::Thinking);
}

void LiveConversation::handleWorkGoingOn()
{
    endOutput();
    m_turn.isWorkGoingOn = true;
    m_heard.endAnswer();
    if (m_turn.requestedAnswer == Answer::SuppressingPreviousOutput)
        m_turn.requestedAnswer = Answer::AwaitingResponse;
    if (!m_voice.isPlaying() && m_state.interactionPhase() != Phase::Searching) showWaiting();
}

void LiveConversation::handleEmptyTurn()
{
    if (m_turn.requestedAnswer != Answer::AwaitingResponse) return;
    m_turn.requestedAnswer = std::nullopt;
    handleModelTurnComplete();
    tellOfMissingAnswer();
}

bool LiveConversation::handleInterruption()
{
    dropVoice();
    m_heard.releasePlace();
    return handleModelTurnComplete();
}

void LiveConversation::handleAnswerFailure(const QString& reason)
{
    m_state.showMessage(reason, true);
}

void LiveConversation::endOutput()
{
    m_turn.isRunning = m_turn.isOutputActive = false;
    m_turn.isOutputSuppressed = m_state.isLivePaused();
}

bool LiveConversation::handleModelTurnComplete()
{
    endOutput();
    m_turn.isOver = true;
    m_afterAnswer.schedule(1s);
    m_turn.isSearchExpected = m_turn.isWorkGoingOn = m_turn.hasShown = false;
    m_heard.endAnswer();
    m_voice.forgetInterruption();
    m_transcripts.endModelText();
    m_transcripts.completeEntry(Speaker::Gemini);
    if (m_state.isLivePaused() || awaitsRequestedAnswerAfterTurn()) return false;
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
    } else if (!m_turn.isOutputActive) {
        if (m_state.interactionPhase() == Phase::Speaking) setPhase(Phase::Listening);
        const bool isAtWork = m_turn.isRunning || m_turn.isWorkGoingOn;
        if (isAtWork && m_state.interactionPhase() == Phase::Listening) showWaiting();
    }
}

void LiveConversation::onPlaybackError(const QString& message)
{
    const QString text = localizedFormat("Live audio playback failed: %@", {message});
    if (text != m_state.lastErrorMessage()) qWarning("⚠️ %s", qPrintable(text)); // not each chunk
    m_state.showMessage(text);
    m_voice.handleFailure();
}
