#pragma once

#include <array>
#include <deque>
#include <span>
#include <vector>

float rootMeanSquare(std::span<const float> samples);

// Measures what a microphone hears against its room, so that a quiet one can count like any other.
class VoiceMeter {
public:
    // The rate is a multiple of 4000.
    explicit VoiceMeter(int sampleRate);

    // The next 10 ms, from -1 to 1.
    void hear(std::span<const float> samples);

    // Of these 10 ms, as a root mean square. 0 where it doesn't stand out of the room's noise.
    float loudness() const { return m_loudness; }
    // For how many times 10 ms it has had the pitch of a voice, which keys and chimes have not.
    // A rumble has one now and then, for a moment.
    int voicedPieces() const { return m_voicedPieces; }
    // What would bring the microphone to a usual loudness. It is 1 in a noisy room, and for a while
    // after somebody spoke loudly: then quiet voices are those of others.
    float gain() const;

private:
    // Of the second order
    class LowPass {
    public:
        LowPass(float frequency, int sampleRate);
        float operator()(float sample);

    private:
        float m_step, m_low = 0, m_band = 0;
    };

    bool hasPitch() const;

    const int m_sampleRate;
    LowPass m_rumble, m_overtones;
    std::array<LowPass, 2> m_fundamentals;
    std::vector<float> m_coarse; // the last moment of the sound
    float m_power = 0; // of that moment
    float m_lowPower = 0;
    std::deque<float> m_recent; // loudness of each 10 ms, smoothed
    float m_noise = 0;
    float m_loudestVoice = 0; // fades
    float m_loudness = 0;
    int m_voicedPieces = 0;
};
