#pragma once

#include "EchoCanceller.h"
#include "LiveAudioEngine.h"
#include "PulseConnection.h"

#include <deque>

// Plays buffers of 24000 Hz one after the other. The queue is kept here rather than in the server,
// so that an interruption is heard at once. It tells the echo canceller what the speaker plays.
class PulsePlayback {
public:
    static constexpr int sampleRate = EchoCanceller::playedRate;

    PulsePlayback(PulseConnection& connection, EchoCanceller& echoCanceller);
    ~PulsePlayback();

    void enqueue(std::vector<float> samples, LiveAudioEngine::Completion completion);
    void flush();

    // These need the connection's lock.
    std::chrono::microseconds latency() const { return deviceLatency(m_stream.get()); }
    // Other programs play on the same speaker. Some servers don't let us record it.
    void recordSpeaker();
    void stopRecording() { m_speaker.reset(); }

private:
    struct Waiting {
        std::vector<float> samples;
        size_t writtenCount;
        LiveAudioEngine::Completion completion;
    };
    struct Sounding {
        pa_usec_t end; // when its last sample is heard
        LiveAudioEngine::Completion completion;
    };

    void write();
    void completeHeard();
    void completeAll();

    PulseConnection& m_connection;
    EchoCanceller& m_echoCanceller;
    std::deque<Waiting> m_waiting;
    std::deque<Sounding> m_sounding; // written whole, not yet heard to the end
    pa_usec_t m_writtenUntil = 0; // when the device will have taken all that was written
    PulseStream m_stream;
    PulseStream m_speaker; // recorded
    pa_time_event* m_endTimer;
};
