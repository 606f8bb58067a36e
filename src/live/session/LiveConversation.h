#pragma once

#include "LiveSessionInputs.h"
#include "LiveTranscripts.h"
#include "LiveUsageTracker.h"
#include "base/DelayedAction.h"
#include "live/inputs/audio/BargeInDetector.h"
#include "live/providers/QuillfernLiveClient.h"

// The talk between the user and the model: whose turn it is, what of an answer is let through, and
// when the microphone must not take the model's voice for the user's.
class LiveConversation : public LiveMicrophone::Listener, public LivePlayback::Listener {
public:
    struct Actions {
        std::function<void()> recordUserActivity;
        // The user speaks before the program's own opening message was sent.
        std::function<void()> cancelOpening;
        std::function<void(const QString& reason)> sendCurrentScreenContext;
    };

    LiveConversation(LiveSessionState& state, Clock& clock, LiveMicrophone& microphone,
        LivePlayback& playback, LiveUsageTracker& usage, Actions actions);

    LiveTranscripts& transcripts() { return m_transcripts; }
    const LiveTranscripts& transcripts() const { return m_transcripts; }
    // None between connections.
    QuillfernLiveClient* client() const { return m_turn.client; }

    // A new connection starts with no turn running and nothing suppressed.
    void beginConnection(QuillfernLiveClient* client);
    // Ends the talk and everything that waits.
    void end();

    void setPhase(GeminiLiveInteractionPhase phase) { m_state.interactionPhase.set(phase); }
    void appendUserText(const QString& text);

    // What the user does with the microphone
    void setMicrophoneMuted(bool isMuted);
    void setHandsFreePaused(bool isPaused);

    // Before the program asks the model for an answer. The running answer is cut off, or left to
    // speak to its end.
    enum class RunningAnswer { CutOff, Leave };
    void beginRequest(RunningAnswer running,
        GeminiLiveInteractionPhase phase = GeminiLiveInteractionPhase::Thinking);
    // The same for a chip: what remains of the running answer must not be taken for the new one.
    void beginQuickAction();
    // Work that goes on elsewhere still keeps the user waiting.
    void showProgress(GeminiLiveInteractionPhase phase);
    void waitOn();
    void silence();

    // Whether what the model does just now counts. A chip's answer begins with the first that does.
    bool isOutputIgnored() const;
    bool acceptOutput();
    void returnToListeningAfterNonSpokenOutput();

    // Events of the current client
    void handleModelAudio(const QByteArray& pcm16);
    void handleInputTranscript(const QString& text);
    void handleOutputTranscript(const QString& text);
    void handleModelProgress(GeminiLiveModelProgressKind kind);
    void handleInterruption();
    // False while paused, and while the answer to a chip is still to come.
    bool handleModelTurnComplete();

    void onAudioActivityStart() override;
    void onAudioData(const QByteArray& pcm16) override;
    void onAudioActivityEnd() override;
    void onAudioStreamEnd() override;
    void onAudioSuppressed(double level, double seconds) override;
    void onAudioPowerLevel(double level) override { m_state.currentAudioPowerLevel.set(level); }
    void onPlaybackActivityChanged(bool isActive) override;
    void onPlaybackError(const QString& message) override;

private:
    // What dies with a connection
    struct Turn {
        QuillfernLiveClient* client = nullptr;
        bool hasSentActivityStart = false; // push-to-talk
        bool isOutputActive = false;
        bool isOutputSuppressed = false; // the rest of the current answer
        bool isOver = false; // what still comes of its transcript is only text
        bool isSearchExpected = false;
        std::optional<AdaptiveBarQuickActionResponseState> quickAction;
    };

    bool isPushToTalk() const
    {
        return m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk;
    }
    bool isVoiceAudible() const { return m_isPlaybackActive || m_postPlaybackWindow.isPending(); }
    bool isAnswering() const;
    void interruptModelOutputLocally();
    void startUserTurnListening();
    void cancelThinkingTimers();
    void stopPlayback();
    void stopVoice();
    void watchPlayback();
    void setPlaybackActive(bool isActive);
    void updateMicrophoneSuppression();
    bool awaitsQuickActionAnswerAfterTurn();
    void showWaiting();
    void giveUpWaiting();
    void handleMissingPlaybackEnd();

    LiveSessionState& m_state;
    Clock& m_clock;
    LiveMicrophone& m_microphone;
    LivePlayback& m_playback;
    LiveUsageTracker& m_usage;
    const Actions m_actions;

    LiveTranscripts m_transcripts;
    Turn m_turn;
    bool m_isPlaybackActive = false;
    bool m_isPlaybackExpected = false; // reports of what was stopped don't count
    bool m_isMicrophoneSuppressed = false;
    QDateTime m_queuedAudioEnd;
    BargeInDetector m_bargeIn;

    DelayedAction m_thinkingIndicator;
    DelayedAction m_thinkingTimeout;
    DelayedAction m_playbackWatchdog;
    DelayedAction m_postPlaybackWindow;
};
