#include "Voices.h"

#include "live/inputs/audio/EchoCanceller.h"
#include "support/RoomSounds.h"

#include <gtest/gtest.h>

namespace {
constexpr int playedRate = EchoCanceller::playedRate, capturedRate = EchoCanceller::capturedRate;
}

TEST(EchoTracker, ForetellsAnEchoAtAnyDelay)
{
    const auto played = voice(1, playedRate, 5);
    for (const int delay : {10, 20, 25}) {
        const auto echo = echoOf(played, playedRate, delay);
        EchoTracker tracker;
        Samples heard, left;
        for (size_t frame = 0; frame < 500; ++frame) {
            tracker.addPlayed(std::span(played).subspan(frame * 240, 240));
            tracker.hear(
                std::span(echo).subspan(frame * 480, 480), std::chrono::milliseconds(delay));
            if (frame < 300) continue; // it learns
            std::ranges::copy(tracker.foretold(), std::back_inserter(heard));
            std::ranges::copy(tracker.left(), std::back_inserter(left));
        }
        EXPECT_LT(20 * std::log10(rootMeanSquare(left) / rootMeanSquare(heard)), -25) << delay;
    }
}

TEST(EchoCanceller, removesTheEchoWhileBothSpeak)
{
    const auto played = voice(1, playedRate, 5);
    const size_t start = 3 * capturedRate; // of the person, who listens at first
    auto person = voice(2, capturedRate, 5);
    std::fill_n(person.begin(), start, 0.0f);

    for (const int delay : {20, 60, 120}) {
        const auto echo = echoOf(played, playedRate, delay);
        Samples sound = roomNoise(echo.size(), -66, 1);
        mixInto(sound, echo, 0);
        mixInto(sound, person, 0);
        sound[start / 2] = std::nanf(""); // as a broken filter of the sound server gives
        EchoCanceller canceller;
        for (size_t frame = 0; frame < 500; ++frame) {
            canceller.addPlayed(std::span(played).subspan(frame * 240, 240));
            canceller.clean(
                std::span(sound).subspan(frame * 480, 480), std::chrono::milliseconds(40));
        }
        EXPECT_LT(decibelsOf(echo, sound, capturedRate, start), -20) << delay;
        EXPECT_GT(decibelsOf(person, sound, capturedRate, start), -1) << delay;
    }
}

TEST(EchoCanceller, RaisesAQuietMicrophoneAndNobodyFartherAway)
{
    const auto words = voice(2, capturedRate, 2);
    const auto later = [&](float firstDecibels, float decibels) {
        Samples sound = roomNoise(6 * capturedRate, -80, 1);
        mixInto(sound, atLoudness(words, firstDecibels), capturedRate / 2);
        mixInto(sound, atLoudness(words, decibels), 4 * capturedRate);
        EchoCanceller canceller;
        for (size_t at = 0; at < sound.size(); at += 480)
            canceller.clean(std::span(sound).subspan(at, 480), std::chrono::milliseconds(40));
        return 20 * std::log10(rootMeanSquare(std::span(sound).last(2 * capturedRate)));
    };
    EXPECT_GT(later(-52, -52), -35);
    EXPECT_LT(later(-20, -45), -43);
    EXPECT_NEAR(later(-52, -15), -15, 1);
}
