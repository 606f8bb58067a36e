#include "FakeAudioEngine.h"

#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "support/RunTask.h"

#include <gmock/gmock.h>

namespace {
class MicrophoneStreamer : public testing::Test, protected GeminiLiveMicrophoneStreamer::Listener {
protected:
    MicrophoneStreamer() { start(); }

    void onAudioActivityStart() override { log("start"); }
    void onAudioData(const QByteArray& pcm16) override
    {
        log("data");
        dataSize = pcm16.size();
    }
    void onAudioActivityEnd() override { log("end"); }
    void onAudioStreamEnd() override { log("stream end"); }
    void onAudioSuppressed(double, double seconds) override
    {
        log("suppressed");
        EXPECT_DOUBLE_EQ(seconds, suppressedFrames / 48000.0);
    }
    void onAudioPowerLevel(double power) override
    {
        powers.push_back(power);
        if (stopsAtSound) streamer.stop();
    }

    void start()
    {
        runTask([this](std::stop_token stop) {
            return streamer.start({16000, GeminiLiveListeningMode::PushToTalk}, *this, stop);
        });
    }

    void hear(float sample, int count = 1)
    {
        while (count-- > 0) engine.tap({{48000, 1}, std::vector<float>(1024, sample)});
    }
    void speech(int count = 1) { hear(0.0126f, count); }
    void silence(int count = 1) { hear(0.0124f, count); }

    // Mutes the microphone and returns what has happened until then, runs of one event as one.
    QStringList muteAndTakeLog()
    {
        bool isMuted = false;
        streamer.setMicrophoneMuted(true, [&] { isMuted = true; });
        EXPECT_TRUE(waitUntil([&] { return isMuted; }));
        QStringList told;
        for (const auto& [event, count] : events)
            told += count == 1 ? event : QString("%1 x%2").arg(event).arg(count);
        events.clear();
        return told;
    }

    FakeAudioEngine engine;
    std::vector<std::pair<QString, int>> events;
    std::vector<double> powers;
    qsizetype dataSize = 0;
    int suppressedFrames = 1024;
    bool stopsAtSound = false;
    GeminiLiveMicrophoneStreamer streamer{engine};

private:
    void log(const QString& event)
    {
        if (events.empty() || events.back().first != event) events.push_back({event, 0});
        ++events.back().second;
    }
};
}

TEST_F(MicrophoneStreamer, tellsOnlyThePowerWhileMuted)
{
    for (const float sample : {0.0f, 0.0125f, -0.0625f, 1.0f}) hear(sample);
    EXPECT_EQ(muteAndTakeLog(), QStringList());
    ASSERT_EQ(powers.size(), 4);
    EXPECT_EQ(powers[0], 0);
    EXPECT_NEAR(powers[1], 0.1, 1e-6);
    EXPECT_NEAR(powers[2], 0.5, 1e-6);
    EXPECT_EQ(powers[3], 1);
}

TEST_F(MicrophoneStreamer, sendsOneActivityForEachPushToTalkTurnWithSpeech)
{
    streamer.setMicrophoneMuted(false);
    silence(30);
    EXPECT_EQ(muteAndTakeLog(), QStringList());

    streamer.setMicrophoneMuted(false);
    silence(60);
    speech(9);
    silence(2);
    EXPECT_EQ(muteAndTakeLog(), (QStringList{"start", "data x58", "end"}));
    EXPECT_EQ(muteAndTakeLog(), QStringList());
}

TEST_F(MicrophoneStreamer, aRepeatedUnmuteDoesNotSplitTheTurn)
{
    streamer.setMicrophoneMuted(false);
    speech(5);
    streamer.setMicrophoneMuted(false);
    speech(4);
    streamer.setMicrophoneMuted(false);
    speech(9);
    EXPECT_EQ(muteAndTakeLog(), (QStringList{"start", "data x18", "end"}));
}

TEST_F(MicrophoneStreamer, sendsAllHandsFreeAudioAndTellsEachPause)
{
    streamer.setListeningMode(GeminiLiveListeningMode::HandsFree);
    streamer.setMicrophoneMuted(false);
    silence(3);
    EXPECT_EQ(muteAndTakeLog(), (QStringList{"data x3", "stream end"}));
    EXPECT_EQ(muteAndTakeLog(), QStringList());

    streamer.setMicrophoneMuted(false);
    speech();
    streamer.setAudioOutputSuppressionActive(true);
    speech(2);
    streamer.setAudioOutputSuppressionActive(true);
    streamer.setAudioOutputSuppressionActive(false);
    speech();
    EXPECT_EQ(muteAndTakeLog(),
        (QStringList{"data", "stream end", "suppressed x2", "data", "stream end"}));
}

// Pieces have 21 ms. `u` is the user, `-` nobody but perhaps the voice.
TEST_F(MicrophoneStreamer, sendsWhatTheUserSaidOverTheVoiceFromTheFirstWordOn)
{
    streamer.setListeningMode(GeminiLiveListeningMode::HandsFree);
    const QString pause(16, '-');
    const struct {
        QString heard;
        int sent;
    } cases[] = {
        {QString(90, '-'), 0}, {pause + "uuuuu", 5 + 9},
        {pause + "uuu" + QString(10, '-') + "uu--", 17 + 9}, // a breath between two words
        {"uuu" + pause + '-', 0}, // a cough, long ago
        {"uuu" + pause + "-uu", 2 + 9}, {QString(200, 'u'), 93}, // two seconds
    };
    for (const auto& [heard, sent] : cases) {
        streamer.setMicrophoneMuted(false);
        streamer.setAudioOutputSuppressionActive(true);
        for (const QChar piece : heard)
            engine.tap({{48000, 1}, std::vector<float>(1024, 0.1f), piece == 'u' ? 0.1f : 0.0f});
        streamer.setAudioOutputSuppressionActive(false);
        QStringList expected{QString("suppressed x%1").arg(heard.size())};
        if (sent > 0) expected += {QString("data x%1").arg(sent), "stream end"};
        EXPECT_EQ(muteAndTakeLog(), expected) << qPrintable(heard);
    }
}

TEST_F(MicrophoneStreamer, endsTheTurnWhenTheModeChanges)
{
    streamer.setMicrophoneMuted(false);
    speech(9);
    streamer.setAudioOutputSuppressionActive(true); // drops sound, but doesn't end the activity
    speech();
    streamer.setAudioOutputSuppressionActive(false);
    streamer.setListeningMode(GeminiLiveListeningMode::HandsFree);
    speech(2);
    streamer.setListeningMode(GeminiLiveListeningMode::PushToTalk);
    speech(9);
    EXPECT_EQ(muteAndTakeLog(),
        (QStringList{"start", "data x9", "suppressed", "end", "data x2", "stream end", "start",
            "data x9", "end"}));
}

TEST_F(MicrophoneStreamer, sendsAtTheRateOfTheModel)
{
    streamer.setListeningMode(GeminiLiveListeningMode::HandsFree);
    for (const auto& [rate, frameCount] : {std::pair{24000, 512}, {16000, 341}, {48000, 341}}) {
        streamer.setTargetSampleRate(rate);
        streamer.setMicrophoneMuted(false);
        speech(3);
        muteAndTakeLog();
        EXPECT_NEAR(double(dataSize) / 2, frameCount, 1) << rate;
    }
}

TEST_F(MicrophoneStreamer, nothingOfAnEarlierRunReachesTheNext)
{
    for (int run = 0; run < 50; ++run) {
        streamer.setListeningMode(GeminiLiveListeningMode::HandsFree);
        streamer.setMicrophoneMuted(false);
        speech(20);
        const auto earlierTap = engine.tap;
        streamer.setMicrophoneMuted(false);
        streamer.stop();
        EXPECT_FALSE(engine.tap);
        events.clear();
        powers.clear();
        start();
        earlierTap({{48000, 1}, std::vector<float>(1024, 1.0f)});
        speech(12);
        ASSERT_EQ(muteAndTakeLog(), QStringList());
        ASSERT_EQ(powers.size(), 12);
    }
}

TEST_F(MicrophoneStreamer, mayBeStoppedByItsListener)
{
    stopsAtSound = true;
    speech(5);
    muteAndTakeLog();
    EXPECT_EQ(powers.size(), 1);
}

TEST_F(MicrophoneStreamer, tellsWhyItCanNotStart)
{
    engine.isBroken = true;
    EXPECT_THAT([this] { start(); }, testing::ThrowsMessage<std::runtime_error>("No sound"));
}

TEST(MicrophoneStreamerError, tellsWhatFailed)
{
    EXPECT_STREQ(
        GeminiLiveMicrophoneStreamerError::failedToStart(std::runtime_error("No 100%@")).what(),
        "Microphone input failed to start: No 100%@");
}

TEST_F(MicrophoneStreamer, opensTheGateForSpeechAtAQuietMicrophone)
{
    streamer.setMicrophoneMuted(false);
    for (int i = 0; i < 9; ++i) engine.tap({{48000, 1}, std::vector<float>(1024, 0.005f), 0.04f});
    EXPECT_EQ(muteAndTakeLog(), (QStringList{"start", "data x9", "end"}));
}

TEST_F(MicrophoneStreamer, sendsMissedSpeechButNoneFromBeforeItWasUnmuted)
{
    streamer.setListeningMode(GeminiLiveListeningMode::HandsFree);
    streamer.setMicrophoneMuted(false);
    silence(100);
    muteAndTakeLog();
    streamer.setAudioOutputSuppressionActive(true);
    silence(100);
    streamer.setMicrophoneMuted(false);
    suppressedFrames = 3 * 48000;
    engine.tap({{48000, 1}, std::vector<float>(3 * 48000), 0, std::vector<float>(4 * 48000, 0.1f)});
    streamer.setAudioOutputSuppressionActive(false);
    EXPECT_EQ(muteAndTakeLog(), (QStringList{"suppressed", "data", "stream end"}));
    EXPECT_NEAR(dataSize, 3 * 16000 * 2, 400);
}

TEST(WithheldSpeech, isPassedOnOnceWhenItWasHeardAgain)
{
    WithheldSpeech speech;
    speech.keep("Over the voice", 0.1, true);
    speech.replace("Heard again");
    speech.keep("and more", 0.1, true);
    EXPECT_EQ(speech.take(), (QByteArrayList{"Heard again", "and more"}));
}
