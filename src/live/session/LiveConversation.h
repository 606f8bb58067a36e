#pragma once

#include "HeardWords.h"
#include "LiveSessionInputs.h"
#include "LiveUsageTracker.h"
#include "LiveVoice.h"
#include "OutgoingSpeech.h"

// The talk between the user and the model: whose turn it is, and what of an answer is let through.
class LiveConversation : public LiveMicrophone::Listener, public LivePlayback::Listener {
public:
    struct Actions {
        std::function<void()> userActed; // ends whatever waits for a silent user
        // Then the model is to see the screen as it is.
        std::function<void()> userSpeaks;
        std::function<void()> questionFollows;
    };
    LiveConversation(LiveSessionState& state, Clock& clock, const LiveSessionInputs& inputs,
        LiveVoice& voice, LiveUsageTracker& usage, Actions actions);

    // Whether the user has spoken or asked for anything, or a plan has come. What the model says to
    // somebody silent is not worth a summary.
    bool isWorthKeeping() const { return m_isWorthKeeping; }
    void keepTalk() { m_isWorthKeeping = true; }
    void forgetTalk();

    // Somebody speaks, or has spoken and their words are still to come.
    bool areWordsAwaited() const { return m_speech.isUnderWay() || m_heard.areAwaited(); }
    Task<> arrivalOfWords(std::stop_token stop) { return m_heard.arrival(stop); }
    // Somebody speaks or is to be answered on the present connection, which isn't lost.
    bool needsConnection() const;
    // No more sound follows: what was said until now can be transcribed and answered.
    void endSpeech();

    LiveTranscripts& transcripts() { return m_transcripts; }
    const LiveTranscripts& transcripts() const { return m_transcripts; }
    // None between connections.
    QuillfernLiveClient* client() const { return m_turn.client; }
    // False between connections, and as soon as one is lost.
    bool hasConnection() const { return m_speech.hasConnection(); }

    // A new connection starts with no turn running and nothing suppressed.
    void beginConnection(QuillfernLiveClient* client);
    // Until the next one, what is said is kept.
    enum class Loss { Announced, Sudden };
    void loseConnection(Loss loss = Loss::Announced);
    // Whether a sudden loss has cut off a question to which nothing had been said yet.
    bool takeMissingAnswer() { return std::exchange(m_isAnswerMissing, false); }
    void tellOfMissingAnswer();
    // To the new connection.
    void sendKeptSpeech() { m_speech.sendKept(); }
    // Ends the talk and everything that waits.
    void end();

    void setPhase(GeminiLiveInteractionPhase phase);

    // What the user does with the microphone
    void setMicrophoneMuted(bool isMuted);
    void setHandsFreePaused(bool isPaused);
    // Meanwhile nobody is heard or answered, whatever the keys say.
    void setScreenLocked(bool isLocked);
    bool isScreenLocked() const { return m_isScreenLocked; }

    void userActed();
    // Before the user asks for an answer without speaking: by a text, by a chip, by a button.
    // `reason` tells the model why it learns what the user works in.
    void userAsks();
    void appendUserText(const QString& text);
    void sendCurrentScreenContext(const QString& reason) const;

    // Before the program asks the model for an answer. The running answer is cut off, and what
    // still comes of it isn't taken for the new one; or it is left to speak to its end.
    enum class RunningAnswer { CutOff, Leave };
    void beginRequest(RunningAnswer running,
        GeminiLiveInteractionPhase phase = GeminiLiveInteractionPhase::Thinking);
    // Work that goes on elsewhere still keeps the user waiting.
    void showProgress(GeminiLiveInteractionPhase phase);
    void waitOn();
    void silence();

    // Whether what the model does just now counts. An answer that was asked for begins with the
    // first that does.
    bool isOutputIgnored() const;
    // Whether that is for a pause, not for something newer.
    bool isAtRest() const { return m_state.isLivePaused() || m_isScreenLocked; }
    bool acceptOutput();
    void noteShownOutput()
    {
        m_turn.hasShown = true;
        forgetHeardSpeech();
    }
    void returnToListeningAfterNonSpokenOutput();

    // Events of the current client
    void handleModelAudio(const QByteArray& pcm16);
    void handleInputTranscript(const QString& text);
    void handleUtteranceStart();
    void handleUtteranceEnd(const QString& id);
    void handleUtteranceTranscript(const QString& id, const QString& text);
    void handleOutputTranscript(const QString& text);
    void handleModelProgress(GeminiLiveModelProgressKind kind);
    void handleWorkGoingOn();
    void handleEmptyTurn();
    void handleSentPicture() { m_state.sentVideoFrameCount.set(m_state.sentVideoFrameCount() + 1); }
    void handleAnswerFailure(const QString& reason);
    // These two are false while paused, and while the answer that was asked for is still to come.
    bool handleInterruption();
    bool handleModelTurnComplete();

    void onAudioActivityStart() override { m_speech.beginActivity(); }
    void onAudioData(const QByteArray& pcm16) override { m_speech.send(pcm16); }
    void onAudioActivityEnd() override { m_speech.endActivity(); }
    void onAudioStreamEnd() override { m_speech.endStream(); }
    void onAudioSuppressed(double level, double seconds) override;
    void onAudioPowerLevel(double level) override;
    void onPlaybackActivityChanged(bool isActive) override;
    void onPlaybackError(const QString& message) override;

private:
    // What dies with a connection
    struct Turn {
        QuillfernLiveClient* client = nullptr;
        bool isRunning = false; // the model has shown that it works on an answer
        bool isOutputActive = false; // and has begun to speak
        bool hasShown = false; // or has shown something
        bool isOutputSuppressed = false; // the rest of the current answer
        bool isOver = false; // what still comes of its transcript is only text
        bool isWorkGoingOn = false; // between two parts of an answer
        bool isSearchExpected = false;
        std::optional<AdaptiveBarQuickActionResponseState> requestedAnswer;
    };

    void muteMicrophone();
    void noteSpeech();
    void beginSpeechWithKey();
    bool hearSentSpeech(const QByteArray& pcm16);
    void endSpeechWithKey();
    void loseMicrophone();
    void yieldToTalkKey();
    void interruptModelOutputLocally();
    void startUserTurnListening();
    void expectAnswerToSpeech();
    void handleWords(const QString& text, HeardWords::Words words);
    void forgetHeardSpeech();
    void holdPlaceOfQuestion();
    void runTurn();
    void endOutput();
    void cutOffRunningAnswer();
    void dropVoice();
    void stopVoice();
    void cancelThinkingTimers();
    bool awaitsRequestedAnswerAfterTurn();
    bool isAnswerAwaited() const;
    bool isQuestionOpen() const;
    void showWaiting();
    void giveUpWaiting();

    LiveSessionState& m_state;
    const LiveSessionInputs& m_inputs;
    LiveVoice& m_voice;
    LiveUsageTracker& m_usage;
    const Actions m_actions;

    bool m_isScreenLocked = false;
    bool m_isWorthKeeping = false;
    bool m_isAnswerMissing = false;
    LiveTranscripts m_transcripts;
    HeardWords m_heard;
    OutgoingSpeech m_speech;
    Turn m_turn;
    DelayedAction m_thinkingIndicator;
    DelayedAction m_thinkingTimeout;
    DelayedAction m_afterAnswer; // its question's words and a handle that knows of it may follow
    DelayedAction m_microphoneLoss;
};
