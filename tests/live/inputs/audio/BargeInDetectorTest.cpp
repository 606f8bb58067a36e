#include "Voices.h"

#include "live/inputs/audio/BargeInDetector.h"
#include "live/inputs/audio/EchoCanceller.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "service/live/Voice.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {

std::vector<float> spoken(const QString& text)
{
    const QByteArray sound =
        runTask([&](std::stop_token stop) { return Voice::soundOf(text, stop); });
    std::vector<float> samples(size_t(sound.size() / 2));
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = float(reinterpret_cast<const qint16*>(sound.data())[i]) / 32768;
    return samples;
}

// A long answer in a room, and what somebody there says at `second`. The microphone hears both at
// twice the answer's rate.
bool isInterrupted(const std::vector<float>& answer, const std::vector<float>& words, double second,
    int delayMilliseconds)
{
    auto sound = echoOf(answer, Voice::sampleRate, delayMilliseconds);
    const auto start = size_t(second * Voice::sampleRate * 2);
    for (size_t i = 0; i < words.size() * 2 && start + i < sound.size(); ++i)
        sound[start + i] += words[i / 2];

    EchoCanceller canceller(Voice::sampleRate, Voice::sampleRate * 2);
    for (size_t at = 0; at + 480 <= sound.size(); at += 480) {
        canceller.addPlayed(std::span(answer).subspan(at / 2, 240));
        canceller.clean(
            std::span(sound).subspan(at, 480), std::chrono::milliseconds(delayMilliseconds));
    }
    BargeInDetector detector;
    for (size_t at = 0; at + 1024 <= sound.size(); at += 1024) {
        const AudioBuffer buffer{{Voice::sampleRate * 2, 1},
            {sound.begin() + qsizetype(at), sound.begin() + qsizetype(at) + 1024}};
        if (detector.hears(audioPowerLevel(buffer), buffer.duration())) return true;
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
    for (const int delay : {20, 60, 120})
        EXPECT_FALSE(isInterrupted(answer, {}, 0, delay)) << delay;
    for (const char* const text : {"Stop.", "Wait!"}) {
        const auto words = spoken(text);
        int heard = 0;
        for (int attempt = 0; attempt < 14; ++attempt)
            heard += isInterrupted(answer, words, 1.5 + 0.83 * attempt, 60);
        EXPECT_GE(heard, 13) << text;
    }
}
