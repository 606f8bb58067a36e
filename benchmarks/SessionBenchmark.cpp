#include "Measuring.h"
#include "live/inputs/audio/GeminiLiveAudioPlaybackEngine.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "live/inputs/audio/QuillfernLiveVoiceProcessingAudioEngine.h"
#include "live/inputs/screen/GeminiScreenShareStreamer.h"
#include "support/LiveSessionStage.h"
#include "support/PrivateDisplay.h"
#include "support/PrivateSoundServer.h"
#include "support/RunTask.h"
#include "support/ScriptedProvider.h"

#include <malloc.h>

#include <cstdio>

using namespace std::chrono_literals;

namespace {

constexpr auto chunkLength = 20ms;
const QByteArray chunk(960, 'x');
const char* const words[] = {"Let us ", "look at ", "the next ", "step of ", "your plan. "};

double millisecondsOf(const std::function<void()>& step)
{
    const auto start = std::chrono::steady_clock::now();
    step();
    return inMilliseconds(std::chrono::steady_clock::now() - start);
}

class Stage : public LiveSessionStage {
public:
    explicit Stage(const char* listeningMode = "handsFree") : LiveSessionStage(listeningMode)
    {
        session->start();
        run();
    }
    void forgetWhatWasSent()
    {
        client->log.clear();
        client->texts.clear();
        playback.queued = 0;
    }
};

enum class Talk { Both, None };

void measureSecond(const char* name, Talk talk)
{
    Stage stage(talk == Talk::Both ? "pushToTalk" : "handsFree");
    std::vector<double> seconds;
    double longest = 0;
    for (int second = 0; second < 600; ++second) {
        double total = 0;
        const auto step = [&](const std::function<void()>& work) {
            const double time = millisecondsOf(work);
            total += time;
            longest = std::max(longest, time);
        };
        if (talk == Talk::Both) step([&] { stage.microphone.listener->onAudioActivityStart(); });
        for (int number = 0; number < 1s / chunkLength; ++number) {
            step([&] {
                stage.microphone.listener->onAudioPowerLevel(0.1);
                stage.microphone.listener->onAudioData(chunk);
            });
            if (talk == Talk::Both) {
                step([&] { stage.model().onAudioData(chunk); });
                if (number % 10 == 0) {
                    step([&] {
                        stage.playback.listener->onPlaybackActivityChanged(false);
                        stage.userSays(words[number / 10]);
                    });
                    step([&] { stage.model().onOutputTranscript(words[number / 10]); });
                }
            }
            step([&] { stage.run(chunkLength); });
        }
        if (talk == Talk::Both) {
            step([&] { stage.screen.listener->onJPEGFrame(QByteArray(150'000, 'x')); });
            if (second % 10 == 9) step([&] { stage.model().onModelTurnComplete(); });
        }
        stage.forgetWhatWasSent();
        seconds.push_back(total);
    }
    std::printf("a second of session, %s, median ms: %.2f\n", name, medianOf(seconds));
    std::printf("longest step, %s, ms: %.2f\n", name, longest);
}

void measureHour()
{
    Stage stage;
    std::vector<double> atStart, atEnd;
    qsizetype transcriptBytes = 0;
    const auto say = [&](const QString& text) {
        transcriptBytes += text.size() * qsizetype(sizeof(QChar));
        return text;
    };
    const auto before = mallinfo2().uordblks;
    for (int turn = 0; turn < 360; ++turn) {
        for (const char* word : words) stage.userSays(say(word));
        stage.model().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
        for (int number = 0; number < 25; ++number) {
            stage.model().onAudioData(chunk);
            const QString delta = say(words[number % 5] + QString::number(number));
            const double time = millisecondsOf([&] { stage.model().onOutputTranscript(delta); });
            if (turn < 30) atStart.push_back(time);
            if (turn >= 330) atEnd.push_back(time);
        }
        stage.model().onModelTurnComplete();
        stage.playback.listener->onPlaybackActivityChanged(false);
        if (turn % 30 == 20) stage.loseConnection();
        stage.run(10s);
        stage.forgetWhatWasSent();
    }
    std::printf("an hour of session, reconnects: %d\n", stage.clientCount - 1);
    std::printf("an hour of session, growth, kB: %.0f\n",
        (double(mallinfo2().uordblks) - double(before)) / 1024);
    std::printf("an hour of session, its transcript, kB: %.0f\n", double(transcriptBytes) / 1024);
    std::printf("transcript delta, first five minutes, median ms: %.4f\n", medianOf(atStart));
    std::printf("transcript delta, last five minutes, median ms: %.4f\n", medianOf(atEnd));
}

// With the computer's own devices, and a socket to the provider.
void measureStop()
{
    PrivateSoundServer sound;
    const PrivateDisplay desktop(PrivateDisplay::WindowManager::Openbox, "1920x1080x24");
    ScriptedProvider peer;
    SystemClock clock;
    Notifications notifications;
    const InstalledApplications installed;
    const Published<std::vector<ApplicationIdentity>> running;
    const ScreenCaptureApplicationVisibilitySettings visibility(
        peer.settings, notifications, installed, running);
    QuillfernLiveVoiceProcessingAudioEngine engine;
    GeminiLiveMicrophoneStreamer microphone(engine);
    GeminiLiveAudioPlaybackEngine playback(engine);
    GeminiScreenShareStreamer screen(
        GeminiLiveScreenQualityConfiguration::fromEnvironment(), visibility, installed);
    int soundCount = 0;
    const GeminiLiveSessionSounds sounds(peer.settings, std::make_unique<FakeSound>(soundCount),
        std::make_unique<FakeSound>(soundCount));
    ChallengeMilestoneManager challenges(clock);
    FakeDisplay display;
    FakeCompanion companion;
    LiveSessionManager session(
        {.makeClient = [&](auto provider,
                           auto setup) { return peer.providers.makeClient(provider, setup); },
            .summarize = {},
            .challenges = challenges,
            .clientContext = peer.context,
            .settings = peer.settings,
            .clock = clock},
        {.microphone = microphone,
            .playback = playback,
            .screen = screen,
            .sounds = sounds,
            .currentApplicationContextText = [](const auto&) { return std::nullopt; },
            .screenVisibilityNote = [] { return std::nullopt; },
            .preferredLanguages = [] { return QStringList(); }},
        display, companion);

    const Json speech{{"inlineData", {{"data", QByteArray(96'000, 'x').toBase64().toStdString()}}}};
    std::vector<double> times;
    for (int round = 0; round < 20; ++round) {
        peer.received.clear();
        session.start();
        mustCome(waitUntil([&] { return !peer.received.empty(); }), "the setup");
        peer.confirmSetup();
        mustCome(waitUntil([&] { return session.state().isConnected(); }), "the session");
        peer.say({{"serverContent", {{"modelTurn", {{"parts", Json::array({speech})}}}}}});
        mustCome(waitUntil([&] {
            return session.state().interactionPhase() == GeminiLiveInteractionPhase::Speaking;
        }),
            "the voice");
        times.push_back(millisecondsOf([&] {
            session.stop();
            mustCome(waitUntil([&] { return peer.openSockets == 0; }), "the closed socket");
        }));
    }
    std::printf("stop to everything closed, median ms: %.1f\n", medianOf(times));
    std::printf("stop to everything closed, worst ms: %.1f\n", *std::ranges::max_element(times));
}

}

void measure(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    measureSecond("speech both ways", Talk::Both);
    measureSecond("nobody speaks", Talk::None);
    measureHour();
    measureStop();
}
