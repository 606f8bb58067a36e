#include "Voices.h"

#include "live/inputs/audio/EchoCanceller.h"

#include <gtest/gtest.h>

namespace {
constexpr int playedRate = 24000, capturedRate = 48000;

// What the microphone hears of the speaker: the direct sound and three reflections.
std::vector<float> echoOf(const std::vector<float>& played, int delayMilliseconds)
{
    std::vector<float> echo(played.size() * 2);
    for (const auto& [later, gain] : {std::pair{0, 0.5f}, {7, -0.2f}, {19, 0.15f}, {40, 0.05f}}) {
        const size_t start = size_t(delayMilliseconds + later) * capturedRate / 1000;
        for (size_t i = start; i < echo.size(); ++i) echo[i] += gain * played[(i - start) / 2];
    }
    return echo;
}
}

TEST(EchoCanceller, removesTheEchoWhileBothSpeak)
{
    const auto played = voice(1, playedRate, 5);
    const size_t start = 3 * capturedRate; // of the person, who listens at first
    auto person = voice(2, capturedRate, 5);
    std::fill_n(person.begin(), start, 0.0f);

    for (const int delay : {20, 60, 120}) {
        const auto echo = echoOf(played, delay);
        std::vector<float> sound(echo.size());
        std::transform(echo.begin(), echo.end(), person.begin(), sound.begin(), std::plus());
        EchoCanceller canceller(playedRate, capturedRate);
        for (size_t frame = 0; frame < 500; ++frame) {
            canceller.addPlayed(std::span(played).subspan(frame * 240, 240));
            canceller.clean(
                std::span(sound).subspan(frame * 480, 480), std::chrono::milliseconds(40));
        }
        EXPECT_LT(decibelsOf(echo, sound, capturedRate, start), -30) << delay;
        EXPECT_GT(decibelsOf(person, sound, capturedRate, start), -10) << delay;
    }
}
