#pragma once

#include "SpeechOverVoice.h"

namespace webrtc {
class AudioProcessing;
}

// Takes what the speaker plays out of what the microphone hears.
class EchoCanceller {
public:
    EchoCanceller(int playedRate, int capturedRate);
    ~EchoCanceller();

    // What was just sent to the speaker.
    void addPlayed(std::span<const float> samples);
    // Forgets what was sent so far, since it was stopped or is too old.
    void dropPlayed() { m_played.clear(); }

    // Cleans 10 ms of captured sound in place. `deviceLatency` is that of speaker and microphone
    // together. While the room is still unknown, nothing is heard next to what is played.
    // Returns how loud somebody spoke over what is played.
    float clean(std::span<float> captured, std::chrono::microseconds deviceLatency);

private:
    void takeSpeechOverVoice(std::span<float> captured);

    int m_playedRate;
    int m_capturedRate;
    // The processing takes as much played as captured sound. What was sent ahead waits here.
    std::deque<float> m_played;
    SpeechOverVoice m_speech;
    float m_lastSample = 0; // of its sound
    int m_voicePieces = 0; // of 10 ms, in which something was played
    int m_piecesSinceVoice = 0;
    std::unique_ptr<webrtc::AudioProcessing> m_processing;
};
