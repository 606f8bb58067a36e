#include "FakeAudioEngine.h"

#include "live/inputs/audio/GeminiLiveAudioPlaybackEngine.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {
class AudioPlaybackEngine : public testing::Test, GeminiLiveAudioPlaybackEngine::Listener {
protected:
    AudioPlaybackEngine() { playback.setListener(this); }

    void onPlaybackActivityChanged(bool isActive) override
    {
        events += isActive ? "active" : "idle";
    }
    void onPlaybackError(const QString& message) override { events += message; }

    void enqueue(int count)
    {
        const int expected = engine.scheduledCount + count;
        while (count-- > 0) playback.enqueueAudio("1234");
        ASSERT_TRUE(waitUntil([&] { return engine.scheduledCount == expected; }));
    }
    bool eventuallyTold(const QStringList& expected)
    {
        return waitUntil([&] { return events == expected; });
    }

    FakeAudioEngine engine;
    QStringList events;
    GeminiLiveAudioPlaybackEngine playback{engine};
};
}

TEST_F(AudioPlaybackEngine, turnsPCMIntoSamples)
{
    playback.enqueueAudio("1");
    playback.enqueueAudio(QByteArray::fromHex("ff7f0000008001"));
    ASSERT_TRUE(waitUntil([&] { return engine.scheduledCount == 1; }));
    EXPECT_EQ(engine.scheduled[0], (std::vector{1.0f, 0.0f, -32768 / 32767.0f}));
}

TEST_F(AudioPlaybackEngine, isActiveUntilTheLastChunkWasHeard)
{
    enqueue(3);
    engine.completions[0]();
    engine.completions[1]();
    enqueue(1);
    engine.completions[2]();
    EXPECT_TRUE(eventuallyTold({"active"}));
    engine.completions[3]();
    EXPECT_TRUE(eventuallyTold({"active", "idle"}));
}

TEST_F(AudioPlaybackEngine, lateEndsOfStoppedChunksDoNotEndTheNextAnswer)
{
    enqueue(5);
    playback.stopPlayback();
    enqueue(2);
    EXPECT_EQ(engine.flushCount, 1);
    for (int i = 0; i < 5; ++i) engine.completions[i]();
    enqueue(1);
    engine.completions[5]();
    engine.completions[6]();
    EXPECT_TRUE(eventuallyTold({"active", "idle", "active"}));
    engine.completions[7]();
    EXPECT_TRUE(eventuallyTold({"active", "idle", "active", "idle"}));
}

TEST_F(AudioPlaybackEngine, playsAgainAfterItWasShutDown)
{
    enqueue(2);
    playback.shutDown();
    EXPECT_EQ(engine.teardownCount, 1);
    enqueue(1);
    engine.completions[0]();
    engine.completions[2]();
    EXPECT_TRUE(eventuallyTold({"active", "idle", "active", "idle"}));
}

TEST_F(AudioPlaybackEngine, tellsWhyAChunkCanNotBePlayed)
{
    engine.isBroken = true;
    playback.enqueueAudio("1234");
    EXPECT_TRUE(eventuallyTold({"active", "idle", "No sound"}));
    engine.isBroken = false;
    enqueue(1);
    EXPECT_TRUE(eventuallyTold({"active", "idle", "No sound", "active"}));
}
