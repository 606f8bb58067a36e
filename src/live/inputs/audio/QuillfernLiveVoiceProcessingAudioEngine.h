#pragma once

#include "PulseCapture.h"
#include "base/SerialQueue.h"

#include <optional>
#include <stdexcept>

struct QuillfernLiveVoiceProcessingAudioEngineError : std::runtime_error {
    using runtime_error::runtime_error;
    static QuillfernLiveVoiceProcessingAudioEngineError unavailableInputFormat();
};

// Microphone and speaker on one connection to the sound server, so that the model's voice can be
// taken out of what the microphone hears. Nothing is open before the first tap or buffer. While a
// tap is installed, a missing microphone or sound server is looked for until it is there.
class QuillfernLiveVoiceProcessingAudioEngine : public LiveAudioEngine {
public:
    ~QuillfernLiveVoiceProcessingAudioEngine() override;

    void installInputTap(int bufferSize, TapHandler handler) override;
    void removeInputTap() override;
    void schedulePlaybackBuffer(AudioBuffer buffer, Completion completion) override;
    void flushPlayback() override;
    void teardown(VoiceProcessing processing) override;

private:
    struct Tap {
        int bufferSize;
        TapHandler handler;
    };

    // These run on the engine's queue.
    void configureVoiceProcessingGraph();
    void startPlaybackIfNeeded();
    void startCapture();
    void close();
    void recover();

    std::optional<Tap> m_tap;
    bool m_isRecovering = false; // a moment from now
    // Of the last session: or nobody is heard well over the next one's opening.
    EchoCanceller::Room m_room;
    std::optional<EchoCanceller> m_echoCanceller; // used on the connection's thread
    std::unique_ptr<PulseConnection> m_connection;
    std::optional<PulsePlayback> m_playback;
    std::optional<PulseCapture> m_capture;
    SerialQueue m_engineQueue;
};
