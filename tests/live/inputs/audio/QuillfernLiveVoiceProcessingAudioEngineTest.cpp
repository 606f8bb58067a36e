#include "Room.h"
#include "Voices.h"

#include "live/inputs/audio/GeminiLiveAudioPlaybackEngine.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "live/inputs/audio/QuillfernLiveVoiceProcessingAudioEngine.h"
#include "support/RunTask.h"

#include <QDir>
#include <QElapsedTimer>

#include <gmock/gmock.h>

using namespace std::chrono_literals;

namespace {
// What a tap was given. To be made before the engine, which writes to it until its end.
struct Recording {
    LiveAudioEngine::TapHandler handler()
    {
        return [this](AudioBuffer buffer) {
            const std::lock_guard lock(mutex);
            EXPECT_EQ(buffer.format, (AudioFormat{48000, 1}));
            EXPECT_EQ(buffer.frameCount(), 1024);
            samples.insert(samples.end(), buffer.samples.begin(), buffer.samples.end());
        };
    }
    size_t size()
    {
        const std::lock_guard lock(mutex);
        return samples.size();
    }

    std::mutex mutex;
    std::vector<float> samples;
};

struct StreamListener : GeminiLiveMicrophoneStreamer::Listener {
    void onAudioActivityStart() override { }
    void onAudioData(const QByteArray& data) override { pcm16 += data; }
    void onAudioActivityEnd() override { }
    void onAudioStreamEnd() override { }
    void onAudioSuppressed(double, double) override { }
    void onAudioPowerLevel(double) override { }

    QByteArray pcm16;
};

struct PlaybackListener : GeminiLiveAudioPlaybackEngine::Listener {
    void onPlaybackActivityChanged(bool isNowActive) override { isActive = isNowActive; }
    void onPlaybackError(const QString& message) override { ADD_FAILURE() << qPrintable(message); }

    bool isActive = false;
};

std::vector<qint16> tone(int sampleRate, double seconds)
{
    std::vector<qint16> samples(size_t(sampleRate * seconds));
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = qint16(10000 * std::sin(2 * std::numbers::pi * 440 * double(i) / sampleRate));
    return samples;
}

bool isLoud(const std::vector<qint16>& samples)
{
    return std::any_of(samples.begin(), samples.end(), [](int sample) { return sample > 1000; });
}

AudioBuffer playedTone(double seconds)
{
    AudioBuffer buffer{{24000, 1}, {}};
    for (const qint16 sample : tone(24000, seconds)) buffer.samples.push_back(sample / 32768.0f);
    return buffer;
}

qsizetype threadCount()
{
    return QDir("/proc/self/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot).size();
}

void expectNothingOpen()
{
    EXPECT_THAT(PrivateSoundServer::pactl({"list", "short", "source-outputs"}), testing::IsEmpty());
    EXPECT_THAT(PrivateSoundServer::pactl({"list", "short", "sink-inputs"}), testing::IsEmpty());
}

// `play` has somebody speak in the room while something is played there.
void expectOnlyThePerson(const std::function<void(LiveAudioEngine&, Room&)>& play)
{
    PrivateSoundServer server;
    Recording recording;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    engine.installInputTap(1024, recording.handler());
    Room room(server, voice(2, 48000, 2));
    play(engine, room);
    auto [echo, person] = room.close();
    engine.removeInputTap();

    const auto& samples = recording.samples;
    ASSERT_GT(samples.size(), 4.5 * 48000);
    echo.resize(samples.size());
    person.resize(samples.size());
    const auto start = std::find_if(person.begin(), person.end(), std::identity()) - person.begin();
    EXPECT_LT(decibelsOf(echo, samples, 48000, start), -20);
    EXPECT_GT(decibelsOf(person, samples, 48000, start), -10);
}

constexpr char noMicrophone[] = "Microphone input is unavailable. Check the selected input device "
                                "in System Settings and try again.";
}

TEST(VoiceProcessingAudioEngine, feedsTheModelFromAnyMicrophone)
{
    for (const int deviceRate : {8000, 44100, 48000, 96000}) {
        PrivateSoundServer server(PrivateSoundServer::Devices::SpeakerAndMicrophone, deviceRate);
        QuillfernLiveVoiceProcessingAudioEngine engine;
        GeminiLiveMicrophoneStreamer streamer(engine);
        for (const int targetRate : {16000, 24000}) {
            SCOPED_TRACE(testing::Message() << deviceRate << " to " << targetRate);
            StreamListener listener;
            const QByteArray& pcm16 = listener.pcm16;
            streamer.setMicrophoneMuted(false);
            runTask([&](std::stop_token stop) {
                return streamer.start({.sampleRate = targetRate}, listener, stop);
            });
            server.speak(tone(deviceRate, 1));
            // The last part is too short for a buffer or still on its way.
            ASSERT_TRUE(waitUntil([&] { return pcm16.size() > targetRate * 2 * 9 / 10; }));
            streamer.stop();

            const auto* const samples = reinterpret_cast<const qint16*>(pcm16.constData());
            int periods = 0;
            for (int i = targetRate / 10 + 1; i < targetRate * 6 / 10; ++i)
                periods += samples[i - 1] < 0 && samples[i] >= 0;
            EXPECT_NEAR(periods, 220, 1);
        }
    }
}

TEST(VoiceProcessingAudioEngine, removesItsOwnVoiceWhileBothSpeak)
{
    std::atomic<int> heardCount = 0;
    expectOnlyThePerson([&](LiveAudioEngine& engine, Room& room) {
        // The person listens to the first half of the answer and speaks through the second.
        const auto answer = voice(1, 24000, 5);
        const auto half = answer.begin() + 3 * 24000;
        for (const auto& part :
            {std::vector(answer.begin(), half), std::vector(half, answer.end())})
            engine.schedulePlaybackBuffer({{24000, 1}, part}, [&] { ++heardCount; });
        ASSERT_TRUE(waitUntil([&] { return heardCount == 1; }));
        room.speak();
        ASSERT_TRUE(waitUntil([&] { return heardCount == 2; }));
    });
}

TEST(VoiceProcessingAudioEngine, removesWhatOtherProgramsPlay)
{
    expectOnlyThePerson([](LiveAudioEngine&, Room& room) {
        playElsewhere(voice(1, 24000, 3));
        room.speak();
        playElsewhere(voice(1, 24000, 2));
    });
}

TEST(VoiceProcessingAudioEngine, knowsTheRoomFromTheLastSession)
{
    PrivateSoundServer server;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    const auto hearsPersonOver = [&](double secondsOfVoice, double secondsOfPerson) {
        std::atomic<bool> isHeard = false;
        std::atomic<bool> hasEnded = false;
        engine.installInputTap(1024, [&](const AudioBuffer& buffer) {
            if (buffer.speechOverVoice > 0 && !hasEnded) isHeard = true;
        });
        Room room(server, voice(2, 48000, secondsOfPerson));
        const auto answer = voice(1, 24000, secondsOfVoice);
        const auto later = answer.begin() + 24000 / 10;
        engine.schedulePlaybackBuffer({{24000, 1}, {answer.begin(), later}}, [&] { room.speak(); });
        engine.schedulePlaybackBuffer(
            {{24000, 1}, {later, answer.end()}}, [&] { hasEnded = true; });
        EXPECT_TRUE(waitUntil([&] { return hasEnded.load(); }));
        engine.teardown(VoiceProcessing::Disable);
        return isHeard.load();
    };
    hearsPersonOver(5, 0);
    EXPECT_TRUE(hearsPersonOver(0.8, 1));
}

TEST(VoiceProcessingAudioEngine, fallsSilentAtOnceAndPlaysOn)
{
    PrivateSoundServer server;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    SpeakerListener listener(24000);
    std::atomic<int> endedCount = 0;
    const auto play = [&] {
        for (int i = 0; i < 10; ++i)
            engine.schedulePlaybackBuffer(playedTone(1), [&] { ++endedCount; });
    };
    const auto listenUntilLoud = [&] {
        int milliseconds = 0;
        while (!isLoud(listener.listen(240)) && milliseconds < 5000) milliseconds += 10;
        return milliseconds;
    };
    // For a tenth of a second: on a busy machine the sound has short gaps.
    const auto listenUntilSilent = [&] {
        int milliseconds = 0;
        while (isLoud(listener.listen(2400)) && milliseconds < 5000) milliseconds += 100;
        return milliseconds;
    };
    for (int round = 1; round <= 3; ++round) {
        play();
        EXPECT_LT(listenUntilLoud(), 2000);
        EXPECT_EQ(endedCount, (round - 1) * 10);
        engine.flushPlayback();
        EXPECT_EQ(endedCount, round * 10);
        EXPECT_LT(listenUntilSilent(), 500);
    }

    engine.schedulePlaybackBuffer(playedTone(0.1), [&] { ++endedCount; });
    EXPECT_LT(listenUntilLoud(), 2000);
    EXPECT_TRUE(waitUntil([&] { return endedCount == 31; }));
}

TEST(VoiceProcessingAudioEngine, leavesNothingOpenInWhateverOrderItIsUsed)
{
    PrivateSoundServer server;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    GeminiLiveMicrophoneStreamer streamer(engine);
    GeminiLiveAudioPlaybackEngine playback(engine);
    StreamListener streamListener;
    PlaybackListener playbackListener;
    playback.setListener(&playbackListener);
    const auto startStreamer = [&] { static_cast<void>(streamer.start({}, streamListener, {})); };
    const auto threadsBefore = threadCount();

    const std::vector<std::function<void()>> steps{
        startStreamer,
        [&] { streamer.stop(); },
        [&] { streamer.setMicrophoneMuted(false); },
        [&] { server.speak(tone(48000, 0.05)); },
        [&] { playback.enqueueAudio(QByteArray(4800, '\1')); },
        [&] { playback.stopPlayback(); },
        [&] { playback.shutDown(); },
        [&] { engine.teardown(VoiceProcessing::Keep); },
        [&] { QCoreApplication::processEvents(); },
    };
    std::mt19937 random(7);
    for (int round = 0; round < 100; ++round) {
        for (int step = 0; step < 10; ++step) steps[random() % steps.size()]();
        streamer.stop();
        playback.shutDown();
        // The kernel lists a thread for a moment after it was joined.
        ASSERT_TRUE(waitUntil([&] { return threadCount() == threadsBefore; })) << round;
        if (round % 20 == 0) expectNothingOpen();
    }
    expectNothingOpen();
    EXPECT_TRUE(waitUntil([&] { return !playbackListener.isActive; }));

    // The microphone is closed while the voice is still heard.
    playback.enqueueAudio(QByteArray(48000, '\1'));
    startStreamer();
    streamer.stop();
    EXPECT_THAT(PrivateSoundServer::pactl({"list", "short", "source-outputs"}), testing::IsEmpty());
}

// PipeWire holds back what one records while it asks the same client for more to play.
TEST(VoiceProcessingAudioEngine, hasAClientForEachStream)
{
    PrivateSoundServer server;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    engine.installInputTap(1024, [](const AudioBuffer&) { });
    std::set<QByteArray> clients;
    for (const char* const streams : {"source-outputs", "sink-inputs"})
        for (const QByteArray& line : PrivateSoundServer::pactl({"list", "short", streams}))
            clients.insert(line.split('\t').value(2));
    EXPECT_THAT(clients, testing::SizeIs(3));
}

TEST(PulseConnection, tellsWhyAStreamIsRefused)
{
    PrivateSoundServer server;
    const std::atomic<int> hurries = 0;
    PulseConnection connection(hurries, [] { });
    const auto openStream = [&](const char* name) {
        const std::lock_guard guard(connection);
        connection.openStream(name, 48000, [](pa_stream* stream) {
            return pa_stream_connect_record(stream, "none", nullptr, PA_STREAM_NOFLAGS);
        });
    };
    const auto hasText = [](const char* reason) {
        return testing::ThrowsMessage<std::runtime_error>(testing::StrEq(reason));
    };
    EXPECT_THAT([&] { openStream("Microphone"); }, hasText("No such entity"));
    qputenv("PULSE_SERVER", "unix:/none"); // for the next client
    EXPECT_THAT([&] { openStream("Voice"); }, hasText("Connection refused"));
}

TEST(PulsePlayback, recordsTheSpeakerThatItWasJustMovedTo)
{
    PrivateSoundServer server;
    PrivateSoundServer::pactl({"load-module", "module-null-sink", "sink_name=headphones"});
    const auto idOf = [](const char* kind, const QByteArray& name, int column) {
        for (const QByteArray& line : PrivateSoundServer::pactl({"list", "short", kind}))
            if (line.contains(name)) return line.split('\t').value(column).toInt();
        return -1;
    };
    const std::atomic<int> hurries = 0;
    PulseConnection connection(hurries, [] { });
    EchoCanceller echoCanceller;
    PulsePlayback playback(connection, echoCanceller);
    const int voice = idOf("sink-inputs", "24000Hz", 0);
    {
        const std::lock_guard guard(connection);
        pa_operation_unref(pa_context_move_sink_input_by_name(
            connection.context(), uint32_t(voice), "headphones", nullptr, nullptr));
        playback.recordSpeaker();
    }
    EXPECT_EQ(idOf("source-outputs", "24000Hz", 1), idOf("sources", "headphones.monitor", 0));
}

TEST(VoiceProcessingAudioEngine, findsASoundServerThatComesBack)
{
    PrivateSoundServer server;
    Recording recording;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    engine.installInputTap(1024, recording.handler());
    for (int round = 0; round < 2; ++round) {
        std::atomic<int> endedCount = 0;
        for (int i = 0; i < 3; ++i)
            engine.schedulePlaybackBuffer(playedTone(10), [&] { ++endedCount; });
        server.stop();
        EXPECT_TRUE(waitUntil([&] { return endedCount == 3; }));
        EXPECT_THROW(engine.schedulePlaybackBuffer(playedTone(1), [] { }), std::runtime_error);

        const size_t recorded = recording.size();
        server.start();
        EXPECT_TRUE(waitUntil([&] {
            server.speak(tone(48000, 0.03));
            return recording.size() > recorded + 48000;
        }));
    }
    engine.removeInputTap();
    EXPECT_THAT(PrivateSoundServer::pactl({"list", "short", "source-outputs"}), testing::IsEmpty());
}

TEST(VoiceProcessingAudioEngine, keepsNobodyWaitingForASilentSoundServer)
{
    SilentSoundServer server;
    QElapsedTimer time;
    QString failure;
    {
        QuillfernLiveVoiceProcessingAudioEngine engine;
        GeminiLiveMicrophoneStreamer streamer(engine);
        GeminiLiveAudioPlaybackEngine playback(engine);
        StreamListener streamListener;
        PlaybackListener playbackListener;
        playback.setListener(&playbackListener);
        for (int round = 0; round < 3; ++round) {
            static_cast<void>(streamer.start({}, streamListener, {}));
            playback.enqueueAudio(QByteArray(4800, '\1'));
            ASSERT_TRUE(waitUntil([&] { return server.isAsked(); }));
            time.start();
            streamer.stop();
            playback.shutDown();
            EXPECT_LT(time.elapsed(), 1000);
        }
        QCoreApplication::processEvents();
        EXPECT_FALSE(playbackListener.isActive);

        runTask([&](std::stop_token stop) -> Task<> {
            try {
                co_await streamer.start({}, streamListener, stop);
            } catch (const std::exception& error) {
                failure = error.what();
            }
        });
        static_cast<void>(streamer.start({}, streamListener, {}));
        time.start();
    }
    EXPECT_LT(time.elapsed(), 1000) << "at the end";
    EXPECT_EQ(failure, "Timeout") << "who can wait is told";
}

TEST(VoiceProcessingAudioEngine, needsAMicrophoneAndFindsOneThatComesLater)
{
    PrivateSoundServer server(PrivateSoundServer::Devices::None);
    Recording recording;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    const auto hasText = testing::ThrowsMessage<QuillfernLiveVoiceProcessingAudioEngineError>(
        testing::StrEq(noMicrophone));
    EXPECT_THAT([&] { engine.installInputTap(1024, recording.handler()); }, hasText);
    expectNothingOpen();
    PrivateSoundServer::pactl({"load-module", "module-sine-source"});
    EXPECT_TRUE(waitUntil([&] { return recording.size() > 4800; }));
    engine.removeInputTap();
}

TEST(VoiceProcessingAudioEngine, tellsNothingOfAMutedMicrophone)
{
    PrivateSoundServer server;
    Recording recording;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    engine.installInputTap(1024, recording.handler());
    const auto recordedWithin = [&](std::chrono::milliseconds time) {
        const size_t before = recording.size();
        for (auto passed = 0ms; passed < time; passed += 10ms) {
            server.speak(tone(48000, 0.01));
            std::this_thread::sleep_for(10ms);
        }
        return recording.size() - before;
    };
    for (int round = 0; round < 3; ++round) {
        recordedWithin(700ms); // so that it is noticed soon
        PrivateSoundServer::pactl({"set-source-mute", "microphone", "1"});
        EXPECT_GT(recordedWithin(2500ms), 48000) << "or nobody hears that the speech has ended";
        EXPECT_EQ(recordedWithin(200ms), 0);
        PrivateSoundServer::pactl({"set-source-mute", "microphone", "0"});
        EXPECT_GT(recordedWithin(150ms), 0) << "or the first word is lost";
    }
}

TEST(VoiceProcessingAudioEngine, doesNotListenToItselfWhenTheMicrophoneIsUnplugged)
{
    // A headset takes the loudspeaker with it.
    for (const QStringList& unplugged :
        {QStringList{"module-null-sink", "module-pipe-source"}, {"module-pipe-source"}}) {
        PrivateSoundServer server;
        Recording recording;
        QuillfernLiveVoiceProcessingAudioEngine engine;
        engine.installInputTap(1024, recording.handler());
        for (const QString& module : unplugged) server.pactl({"unload-module", module});
        EXPECT_THAT(
            PrivateSoundServer::pactl({"list", "short", "source-outputs"}), testing::SizeIs(2));

        std::atomic<bool> hasEnded = false;
        const size_t recorded = recording.size();
        engine.schedulePlaybackBuffer(playedTone(0.5), [&] { hasEnded = true; });
        EXPECT_TRUE(waitUntil([&] { return hasEnded.load(); }));
        EXPECT_LT(recording.size(), recorded + 4800);
        for (const float sample : recording.samples) ASSERT_NEAR(sample, 0, 1e-4);

        server.pactl({"load-module", "module-sine-source"});
        EXPECT_TRUE(waitUntil([&] { return recording.size() > recorded + 9600; }));
        engine.removeInputTap();
    }
}
