#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

struct SpeexEchoState_;
struct SpeexPreprocessState_;

// Tells what somebody says beside the voice that the speaker plays, and how loud, also where the
// microphone hears the speaker louder. The usual processing takes most of the user away, too. So
// this takes out little more than can be foretold of the echo, and measures how much of it is left
// when nobody speaks.
class SpeechOverVoice {
public:
    explicit SpeechOverVoice(int playedRate);
    ~SpeechOverVoice();

    // For 10 ms of both, before the captured sound is cleaned. The root mean square of what was
    // said; 0 when it may as well be the voice, and when there has been none for some seconds.
    float loudness(std::span<const float> played, std::span<const float> captured,
        std::chrono::microseconds deviceLatency);
    // These 10 ms without the voice, at the rate of the played sound. Empty when there has been no
    // voice for some seconds.
    const std::vector<float>& sound() const { return m_sound; }

private:
    void takeLouderEcho(std::span<std::int16_t> left, std::span<const float> heard,
        std::span<const float> captured);
    bool isVoiceItself() const;
    float loudnessOf(std::span<const float> left);
    void delay(std::span<const float> played, std::chrono::microseconds deviceLatency);

    const int m_rate; // of the played sound, at which both are compared
    std::unique_ptr<SpeexEchoState_, void (*)(SpeexEchoState_*)> m_echo;
    std::unique_ptr<SpeexPreprocessState_, void (*)(SpeexPreprocessState_*)> m_suppressor;
    std::vector<float> m_sound;
    std::array<float, 2> m_low{}; // of what is left, for each pass of the filter
    std::chrono::microseconds m_delay{0};
    std::deque<float> m_played; // not yet heard by the microphone
    std::deque<float> m_recentPlayed; // loudness of each 10 ms
    std::deque<float> m_recentLeft;
    std::vector<float> m_lastPlayed; // coarse, as the next
    std::vector<float> m_lastLeft;
    float m_leftOfVoice = 1; // at most, as a part of the voice
    int m_voicePieces = 0;
    int m_comparedPieces = 10; // keeps the first from counting alone
    int m_silentPieces;
};
