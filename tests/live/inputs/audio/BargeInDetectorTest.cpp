#include "Voices.h"

#include "live/inputs/audio/BargeInDetector.h"
#include "live/inputs/audio/EchoCanceller.h"
#include "service/live/Voice.h"
#include "support/RoomSounds.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {

std::vector<float> spoken(const QString& text)
{
    return samplesOf(runTask([&](std::stop_token stop) { return Voice::soundOf(text, stop); }));
}

// A long answer in a room, and what somebody there says at `second`. The microphone hears both at
// twice the answer's rate, the answer `loudness` times as loud as it is, and only from the second
// on in which the speaker is turned up.
bool isInterrupted(const std::vector<float>& answer, float loudness, int delayMilliseconds,
    const std::vector<float>& words = {}, double second = 0, double turnedUp = 0)
{
    auto sound = echoOf(answer, Voice::sampleRate, delayMilliseconds);
    for (float& sample : sound) sample *= 2 * loudness; // the room halves it
    std::fill_n(sound.begin(), size_t(turnedUp * Voice::sampleRate * 2), 0.0f);
    const auto start = size_t(second * Voice::sampleRate * 2);
    for (size_t i = 0; i < words.size() * 2 && start + i < sound.size(); ++i)
        sound[start + i] += words[i / 2];
    for (float& sample : sound) sample = std::clamp(sample, -1.0f, 1.0f);

    EchoCanceller canceller;
    BargeInDetector detector;
    for (size_t at = 0; at + 480 <= sound.size(); at += 480) {
        canceller.addPlayed(std::span(answer).subspan(at / 2, 240));
        const float speech = canceller.clean(
            std::span(sound).subspan(at, 480), std::chrono::milliseconds(delayMilliseconds));
        if (detector.hears(std::min(1.0, speech * 8.0), 0.01)) return true;
    }
    return false;
}

}

TEST(BargeInDetector, HearsAShortWordOverTheVoiceButNeverTheVoice)
{
    const auto answer = spoken(
        "The library has moved to the other side of the river. You may take up to ten books at a "
        "time, and keep each of them for four weeks. The reading room is open until nine in the "
        "evening, and on Sundays there is a story hour for children, with music and drawings.");
    ASSERT_GT(answer.size(), 14 * Voice::sampleRate);
    for (const float loudness : {0.0f, 0.5f, 1.0f, 1.5f})
        for (const int delay : {20, 120})
            EXPECT_FALSE(isInterrupted(answer, loudness, delay)) << loudness << ' ' << delay;
    for (const double turnedUp : {4.0, 9.0, 12.0})
        EXPECT_FALSE(isInterrupted(answer, 0.6f, 60, {}, 0, turnedUp)) << turnedUp;
    for (const char* const text : {"Stop.", "Wait!"}) {
        const auto words = spoken(text);
        for (const float loudness : {0.5f, 1.0f, 1.5f}) {
            int heard = 0;
            for (int attempt = 0; attempt < 10; ++attempt)
                heard += isInterrupted(answer, loudness, 60, words, 1.5 + 1.13 * attempt);
            EXPECT_GE(heard, 9) << text << loudness;
        }
    }
}
