#pragma once

#include "GeminiLivePushToTalkAudioGate.h"
#include "LiveAudioEngine.h"
#include "LiveMicrophone.h"
#include "QuillfernPCM16AudioConverter.h"
#include "WithheldSpeech.h"
#include "base/SerialQueue.h"

#include <QObject>

#include <stdexcept>

// From 0 to 1, which is far from the loudest sound: speech has some 0.1 to 0.8.
double audioPowerLevel(const AudioBuffer& buffer);

// The microphone could not be started. The text is for the user.
struct GeminiLiveMicrophoneStreamerError : std::runtime_error {
    static GeminiLiveMicrophoneStreamerError failedToStart(const std::exception& underlyingError);

private:
    using runtime_error::runtime_error;
};

// The user's voice as chunks of mono 16-bit PCM, with the boundaries that the model needs.
//
// Belongs to the main thread. It is muted, in push-to-talk mode and at 16000 Hz at first.
class GeminiLiveMicrophoneStreamer : public LiveMicrophone {
public:
    explicit GeminiLiveMicrophoneStreamer(LiveAudioEngine& engine);
    ~GeminiLiveMicrophoneStreamer() override;

    // What the engine played before is cut off. Throws the engine's error.
    Task<> start(Setup setup, Listener& listener, std::stop_token stop) override;
    // Forgets all settings but the sample rate.
    void stop() override;

    // These apply after the sound that was already captured. `completion` is called once the
    // microphone is muted, after the events that this causes; never for an unmute.
    void setMicrophoneMuted(bool isMuted, std::function<void()> completion);
    void setMicrophoneMuted(bool isMuted) override { setMicrophoneMuted(isMuted, nullptr); }
    void setListeningMode(GeminiLiveListeningMode mode);
    void setTargetSampleRate(int sampleRate); // 24000, or else 16000
    void setAudioOutputSuppressionActive(bool isActive) override;

private:
    struct State {
        GeminiLivePushToTalkAudioGate pushToTalkAudioGate;
        GeminiLiveListeningMode listeningMode = GeminiLiveListeningMode::PushToTalk;
        bool isMicrophoneMuted = true;
        bool isAudioOutputSuppressionActive = false;
        WithheldSpeech withheldSpeech; // hands-free
        double handsFreeSeconds = 0; // since it was last muted
        bool hasSentHandsFreeAudioSinceLastStreamEnd = false;
    };

    void processCapturedBuffer(const AudioBuffer& buffer);
    void passOnMissedSpeech(const AudioBuffer& buffer);
    void perform(const std::vector<GeminiLivePushToTalkAudioGate::Action>& actions);
    void sendHandsFree(const QByteArray& audioData);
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
