#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <span>

struct SpeexEchoState_;

// Tells how loud somebody speaks beside the voice that the speaker plays, also where the microphone
// hears the speaker louder. The echo canceller can't tell: it takes most of the user away, too. So
// this takes out only what can be foretold of the echo, and measures how much of it is left when
// nobody speaks.
class SpeechOverVoice {
public:
    explicit SpeechOverVoice(int playedRate);
    ~SpeechOverVoice();

    // For 10 ms of both, before the captured sound is cleaned. The root mean square of what was
    // said; 0 when it may as well be the voice, and when
    // there has been none for two seconds.
    float loudness(std::span<const float> played, std::span<const float> captured,
        std::chrono::microseconds deviceLatency);

private:
    void delay(std::span<const float> played, std::chrono::microseconds deviceLatency);

    const int m_rate; // of the played sound, at which both are compared
    std::unique_ptr<SpeexEchoState_, void (*)(SpeexEchoState_*)> m_echo;
    std::chrono::microseconds m_delay{0};
    std::deque<float> m_played; // not yet heard by the microphone
    std::deque<float> m_recentPlayed; // loudness of each 10 ms
    std::deque<float> m_recentLeft;
    float m_leftOfVoice = 1; // at most, as a part of the voice
    int m_voicePieces = 0;
    int m_piecesSinceClipped = 0;
    int m_silentPieces = 0;
};
