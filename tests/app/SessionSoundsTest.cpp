#include "app/GeminiLiveSessionSounds.h"
#include "support/PrivateSoundServer.h"
#include "support/RunTask.h"

#include <QElapsedTimer>

#include <gtest/gtest.h>

namespace {

// The loudest sample of the next tenth of a second, listened to while the main loop runs.
int loudness(SpeakerListener& speaker)
{
    int loudest = 0;
    for (int part = 0; part < 10; ++part) {
        for (const qint16 sample : speaker.listen(240)) loudest = std::max(loudest, abs(sample));
        QCoreApplication::processEvents();
    }
    return loudest;
}

TEST(SessionSounds, AreHeard)
{
    const PrivateSoundServer server;
    SpeakerListener speaker(24000);
    const Settings settings;
    const GeminiLiveSessionSounds sounds(settings);
    sounds.playConnectedSound();
    EXPECT_TRUE(waitUntil([&] { return loudness(speaker) > 1000; }));
    EXPECT_TRUE(waitUntil([&] { return loudness(speaker) == 0; }));
    sounds.playConnectedSound();
    EXPECT_TRUE(waitUntil([&] { return loudness(speaker) > 1000; })) << "from its start again";

    ShortSound::fromFile(":/missing.wav", 1)->play();
    EXPECT_TRUE(waitUntil([&] { return loudness(speaker) == 0; }));
}

TEST(SessionSounds, NeverWaitForTheSoundServer)
{
    SilentSoundServer server;
    const Settings settings;
    QElapsedTimer time;
    time.start();
    {
        const GeminiLiveSessionSounds sounds(settings);
        sounds.playConnectedSound();
        sounds.playEndedSound();
        EXPECT_TRUE(waitUntil([&] { return server.isAsked(); }));
        sounds.playConnectedSound();
    }
    EXPECT_LT(time.elapsed(), 1000) << "also at the end";
}

}
