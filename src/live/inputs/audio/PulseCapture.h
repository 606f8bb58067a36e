#pragma once

#include "PulsePlayback.h"

// Records the default microphone while it exists and isn't muted, without what the speaker plays,
// and hands over buffers of a fixed size.
class PulseCapture {
public:
    static constexpr int sampleRate = EchoCanceller::capturedRate;

    // The handler is called on the connection's thread.
    PulseCapture(PulseConnection& connection, PulsePlayback& playback, EchoCanceller& echoCanceller,
        int bufferSize, LiveAudioEngine::TapHandler handler);
    ~PulseCapture();

private:
    void read();
    void handOver(bool isMicrophone);
    void askWhetherMuted();
    void forgetQuestion();
    float takeSpeechOverVoice();

    PulseConnection& m_connection;
    PulsePlayback& m_playback;
    EchoCanceller& m_echoCanceller;
    size_t m_bufferSize;
    LiveAudioEngine::TapHandler m_handler;
    std::vector<float> m_samples;
    size_t m_cleanedCount = 0; // of m_samples, from the front
    std::vector<float> m_speechOverVoice; // of each 10 ms since the last buffer
    float m_lastSpeechOverVoice = 0;
    size_t m_unaskedCount = 0; // of samples, since it was asked for last
    bool m_isMuted = false;
    size_t m_mutedCount = 0; // of samples, since that was found
    pa_operation* m_question = nullptr;
    PulseStream m_stream;
};
