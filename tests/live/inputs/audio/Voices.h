#pragma once

#include <cmath>
#include <numbers>
#include <vector>

// A hum with the pitch, the overtones and the syllables of a voice, another for each number.
inline std::vector<float> voice(int number, int sampleRate, double seconds)
{
    const double pi = std::numbers::pi;
    std::vector<float> samples(size_t(sampleRate * seconds));
    double phase = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const double time = double(i) / sampleRate;
        const double pitch = (70 + 60 * number) * (1 + 0.2 * std::sin((1.3 + number) * time));
        phase += 2 * pi * pitch / sampleRate;
        double sample = 0;
        for (int overtone = 1; overtone * pitch < 4000; ++overtone)
            sample += std::sin(overtone * phase + overtone * overtone) / std::sqrt(overtone);
        const double syllable = std::sin(2 * pi * (1.7 + 0.3 * number) * time + number);
        samples[i] = float(0.1 * sample * std::max(0.0, syllable));
    }
    return samples;
}

// What the microphone hears of the speaker: the direct sound and three reflections,
// at twice the rate.
inline std::vector<float> echoOf(
    const std::vector<float>& played, int playedRate, int delayMilliseconds)
{
    std::vector<float> echo(played.size() * 2);
    for (const auto& [later, gain] : {std::pair{0, 0.5f}, {7, -0.2f}, {19, 0.15f}, {40, 0.05f}}) {
        const size_t start = size_t(delayMilliseconds + later) * playedRate * 2 / 1000;
        for (size_t i = start; i < echo.size(); ++i) echo[i] += gain * played[(i - start) / 2];
    }
    return echo;
}

// How much of `part` is in `sound`, in decibels, found at whatever delay up to 30 ms.
inline double decibelsOf(
    const std::vector<float>& part, const std::vector<float>& sound, int sampleRate, size_t from)
{
    const size_t longestDelay = sampleRate * 3 / 100;
    double power = 0, most = 0;
    for (size_t i = from; i < sound.size() - longestDelay; ++i) power += part[i] * part[i];
    for (size_t delay = 0; delay < longestDelay; ++delay) {
        double common = 0;
        for (size_t i = from; i < sound.size() - longestDelay; ++i)
            common += part[i] * sound[i + delay];
        most = std::max(most, std::abs(common));
    }
    return 20 * std::log10(most / power);
}
