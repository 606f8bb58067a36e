#include "Measuring.h"
#include "live/inputs/audio/GeminiLiveAudioPlaybackEngine.h"
#include "live/inputs/audio/GeminiLiveMicrophoneStreamer.h"
#include "live/inputs/audio/QuillfernLiveVoiceProcessingAudioEngine.h"
#include "support/PrivateSoundServer.h"
#include "support/RunTask.h"

#include <random>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {
// A microphone that hears a hiss while it is switched on.
class Hiss {
public:
    explicit Hiss(PrivateSoundServer& server) : m_thread([this, &server] { run(server); }) { }
    ~Hiss()
    {
        m_isOpen = false;
        m_thread.join();
    }

    std::atomic<bool> isOn = false;
    std::atomic<Clock::time_point> begin; // when its first sample was heard

private:
    void run(PrivateSoundServer& server)
    {
        std::mt19937 random;
        bool wasOn = false;
        for (auto next = Clock::now(); m_isOpen; next += 5ms) {
            std::this_thread::sleep_until(next);
            std::vector<qint16> samples(240);
            if (isOn)
                for (qint16& sample : samples) sample = qint16(random() % 30000 - 15000);
            if (isOn && !wasOn) begin = Clock::now();
            wasOn = isOn;
            server.speak(samples);
        }
    }

    std::atomic<bool> m_isOpen = true;
    std::thread m_thread;
};

// Notes when the speaker becomes loud and silent.
class Ear {
public:
    Ear() : m_thread([this] { run(); }) { }
    ~Ear()
    {
        m_isOpen = false;
        m_thread.join();
    }

    std::atomic<bool> isLoud = false;
    std::atomic<Clock::time_point> lastChange;

private:
    void run()
    {
        SpeakerListener listener(24000);
        while (m_isOpen) {
            const auto samples = listener.listen(480);
            const auto end = Clock::now();
            for (size_t i = 0; i < samples.size(); ++i) {
                const bool loud = std::abs(samples[i]) > 1000;
                if (loud == isLoud) continue;
                lastChange = end - (samples.size() - i) * 1s / 24000;
                isLoud = loud;
            }
        }
    }

    std::atomic<bool> m_isOpen = true;
    std::thread m_thread;
};

struct LoudnessListener : GeminiLiveMicrophoneStreamer::Listener {
    void onAudioActivityStart() override { }
    void onAudioData(const QByteArray&) override { }
    void onAudioActivityEnd() override { }
    void onAudioStreamEnd() override { }
    void onAudioSuppressed(double, double) override { }
    void onAudioPowerLevel(double power) override
    {
        if (power > 0.1 && !heard) heard = Clock::now();
    }

    std::optional<Clock::time_point> heard;
};

void print(const char* name, const std::vector<double>& times)
{
    printf("%s, median: %.1f ms\n", name, medianOf(times));
    printf("%s, worst: %.1f ms\n", name, std::ranges::max(times));
}
}

void measure(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    PrivateSoundServer server;
    QuillfernLiveVoiceProcessingAudioEngine engine;
    GeminiLiveMicrophoneStreamer streamer(engine);
    GeminiLiveAudioPlaybackEngine playback(engine);
    constexpr int rounds = 40;
    std::mt19937 random;
    const auto pause = [&] { waitFor(300ms + std::chrono::milliseconds(random() % 50)); };

    std::vector<double> heardAfter, silentAfter;
    {
        Ear ear;
        QByteArray tone(2 * 24000 * 2, '\0');
        for (int i = 0; i < tone.size() / 2; ++i)
            reinterpret_cast<qint16*>(tone.data())[i] = i / 20 % 2 ? 10000 : -10000;
        playback.enqueueAudio(QByteArray(24000, '\0')); // opens the devices
        waitFor(1s);
        for (int round = 0; round < rounds; ++round) {
            const auto enqueued = Clock::now();
            playback.enqueueAudio(tone);
            mustCome(waitUntil([&] { return ear.isLoud.load(); }), "the sound");
            heardAfter.push_back(inMilliseconds(ear.lastChange.load() - enqueued));
            pause();
            const auto stopped = Clock::now();
            playback.stopPlayback();
            mustCome(waitUntil([&] { return !ear.isLoud; }), "silence");
            silentAfter.push_back(inMilliseconds(ear.lastChange.load() - stopped));
            pause();
        }
    }
    print("enqueue to heard", heardAfter);
    print("interrupt to silence", silentAfter);

    std::vector<double> calledAfter;
    Hiss hiss(server);
    LoudnessListener listener;
    runTask([&](std::stop_token stop) { return streamer.start({}, listener, stop); });
    for (int round = 0; round < rounds; ++round) {
        pause();
        listener.heard.reset();
        hiss.isOn = true;
        mustCome(waitUntil([&] { return listener.heard.has_value(); }), "the microphone");
        calledAfter.push_back(inMilliseconds(*listener.heard - hiss.begin.load()));
        hiss.isOn = false;
    }
    print("sample in to callback", calledAfter);

    const double usedBefore = processorSeconds(RUSAGE_SELF);
    waitFor(5s);
    printf(
        "processor while idle: %.1f %%\n", (processorSeconds(RUSAGE_SELF) - usedBefore) / 5 * 100);
}
