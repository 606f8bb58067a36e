#pragma once

#include "LiveAudioEngine.h"
#include "PCM16AudioConverter.h"
#include "PushToTalkAudioGate.h"
#include "SerialQueue.h"

#include "base/Task.h"
#include "live/values/SessionStatus.h"

#include <QObject>

#include <stdexcept>

// The microphone could not be started. The text is for the user.
struct GeminiLiveMicrophoneStreamerError : std::runtime_error {
    static GeminiLiveMicrophoneStreamerError failedToStart(const std::exception& underlyingError);

private:
    using runtime_error::runtime_error;
};

// The user's voice as chunks of mono 16-bit PCM, with the boundaries that the model needs.
//
// Belongs to the main thread. It is muted, in push-to-talk mode and at 16000 Hz at first.
class GeminiLiveMicrophoneStreamer {
public:
    // Called on the main thread.
    class Listener {
    public:
        virtual ~Listener() = default;
        // Push-to-talk: speech was heard, and the microphone was muted after it.
        virtual void onAudioActivityStart() = 0;
        virtual void onAudioData(const QByteArray& pcm16) = 0;
        virtual void onAudioActivityEnd() = 0;
        // Hands-free: no more audio for now.
        virtual void onAudioStreamEnd() = 0;
        // Sound was dropped because the model speaks. Power goes from 0 to 1.
        virtual void onAudioSuppressed(double power, double seconds) = 0;
        virtual void onAudioPowerLevel(double power) = 0;
    };

    explicit GeminiLiveMicrophoneStreamer(LiveAudioEngine& engine);
    ~GeminiLiveMicrophoneStreamer();

    // Returns when the microphone is open, with all that the engine played before cut off. Throws
    // the engine's error.
    Task<> start(Listener& listener, std::stop_token stop);
    // Closes the microphone, also one that is just being opened, and forgets all settings but the
    // sample rate. No event of before comes afterwards.
    void stop();

    // These apply after the sound that was already captured. `completion` is called once the
    // microphone is muted, after the events that this causes; never for an unmute.
    void setMicrophoneMuted(bool isMuted, std::function<void()> completion = {});
    void setListeningMode(GeminiLiveListeningMode mode);
    void setTargetSampleRate(int sampleRate); // 24000, or else 16000
    void setAudioOutputSuppressionActive(bool isActive);

private:
    struct State {
        GeminiLivePushToTalkAudioGate pushToTalkAudioGate;
        GeminiLiveListeningMode listeningMode = GeminiLiveListeningMode::PushToTalk;
        bool isMicrophoneMuted = true;
        bool isAudioOutputSuppressionActive = false;
        bool hasSentHandsFreeAudioSinceLastStreamEnd = false;
    };

    void processCapturedBuffer(const AudioBuffer& buffer);
    void perform(const std::vector<GeminiLivePushToTalkAudioGate::Action>& actions);
    void endHandsFreeStream();
    void endTurn();

    // Calls the listener on the main thread.
    template <typename... Parameters, typename... Arguments>
    void tell(void (Listener::*event)(Parameters...), Arguments... arguments);

    LiveAudioEngine& m_engine;
    QObject m_mainThread;
    Listener* m_listener = nullptr;
    // Changed on the queue only. The run ends with each stop(), while the main thread waits, so
    // that both may read its number.
    int m_run = 0;
    State m_state;
    QuillfernPCM16AudioConverter m_converter{16000};
    SerialQueue m_audioQueue;
};
