#include "live/inputs/audio/GeminiLivePushToTalkAudioGate.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

using Gate = GeminiLivePushToTalkAudioGate;

namespace {
constexpr double bufferDuration = 1024 / 48000.0;
constexpr double speech = 0.1, silence = 0.09;

// The number of each buffer that is sent, where -1 is the start of the activity.
std::vector<int> process(Gate& gate, int number, double power, double duration = bufferDuration)
{
    std::vector<int> sent;
    for (const auto& action : gate.process(QByteArray::number(number), power, duration))
        sent.push_back(
            action.kind == Gate::Action::SendActivityStart ? -1 : action.audioData.toInt());
    return sent;
}
}

TEST(PushToTalkAudioGate, sendsTheLastBitBeforeSpeechAndAllThatFollows)
{
    Gate gate;
    gate.beginPushToTalk();
    int number = 0;
    for (; number < 100; ++number) ASSERT_TRUE(process(gate, number, silence).empty());
    for (; number < 108; ++number) ASSERT_TRUE(process(gate, number, speech).empty());
    // Nine buffers are 0.192 s of speech, fifty-six 1.195 s of sound: three short words.
    std::vector<int> expected(56);
    std::iota(expected.begin(), expected.end(), 53);
    expected.insert(expected.begin(), -1);
    EXPECT_EQ(process(gate, number, speech), expected);
    EXPECT_EQ(process(gate, 109, silence), std::vector{109});
    EXPECT_EQ(
        gate.endPushToTalk(), (std::vector<Gate::Action>{{Gate::Action::SendActivityEnd, {}}}));
    EXPECT_EQ(gate, Gate());
    EXPECT_TRUE(process(gate, 110, speech).empty());
}

TEST(PushToTalkAudioGate, countsOnlyUnbrokenSpeech)
{
    for (const double interruption : {silence, std::nan("")}) {
        Gate gate;
        gate.beginPushToTalk();
        for (int number = 0; number < 8; ++number) process(gate, number, speech);
        process(gate, 8, interruption);
        for (int number = 9; number < 17; ++number)
            EXPECT_TRUE(process(gate, number, speech).empty());
        EXPECT_TRUE(gate.endPushToTalk().empty());
    }
}

TEST(PushToTalkAudioGate, takesImpossibleDurationsForNone)
{
    Gate gate;
    gate.beginPushToTalk();
    for (const double duration : {-1.0, std::nan("")}) process(gate, 1, speech, duration);
    EXPECT_EQ(gate.consecutiveSpeechDuration, 0);
    // A buffer that is too long for the gate is not kept, but heard.
    EXPECT_EQ(process(gate, 2, speech, 1.5), std::vector{-1});
}
