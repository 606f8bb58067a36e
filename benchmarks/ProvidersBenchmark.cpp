#include "Measuring.h"
#include "support/RunTask.h"
#include "support/ScriptedProvider.h"

#include <malloc.h>

#include <cstdio>

using namespace std::chrono;

namespace {

constexpr int chunksAMinute = 3000; // of 20 ms each, both ways

struct Ear : QuillfernLiveClientListener {
    void onAudioData(const QByteArray&) override { ++chunks; }
    int chunks = 0;
};

double medianMilliseconds(const std::function<void()>& step)
{
    std::vector<double> times;
    for (int count = 0; count < 1000; ++count) {
        const auto start = steady_clock::now();
        step();
        times.push_back(inMilliseconds(steady_clock::now() - start));
    }
    return medianOf(times);
}

void measure(QuillfernLiveProvider provider, const char* name)
{
    const bool isGemini = provider == QuillfernLiveProvider::Gemini;
    ScriptedProvider peer;
    Ear ear;
    const auto client = peer.providers.makeClient(provider, {.modelName = "model"});
    client->setListener(ear);
    runTask([&](std::stop_token stop) -> Task<> {
        TaskSlot confirmation;
        confirmation.start([&](std::stop_token waiting) -> Task<> {
            SystemClock clock;
            while (peer.received.empty()) co_await clock.sleep(1ms, waiting);
            peer.confirmSetup();
        });
        co_await client->connect({}, stop);
    });

    const QByteArray heard(isGemini ? 640 : 960, 'x');
    const std::string spoken = QByteArray(960, 'x').toBase64().toStdString();
    const Json geminiFrame{{"serverContent",
        {{"modelTurn", {{"parts", Json::array({{{"inlineData", {{"data", spoken}}}}})}}}}}};
    const Json openAIFrame{{"type", "response.output_audio.delta"}, {"delta", spoken}};
    // Both include the way through the other side, so the client's own part is smaller.
    const auto speak = [&] {
        peer.received.clear();
        client->sendAudio(heard);
        mustCome(waitUntil([&] { return !peer.received.empty(); }), "the sound at the provider");
    };
    const auto answer = [&] {
        const int before = ear.chunks;
        peer.say(isGemini ? geminiFrame : openAIFrame);
        mustCome(waitUntil([&] { return ear.chunks > before; }), "the model's voice");
    };
    std::printf("%s, microphone chunk to the other side, median ms: %.3f\n", name,
        medianMilliseconds(speak));
    std::printf(
        "%s, model audio to the listener, median ms: %.3f\n", name, medianMilliseconds(answer));

    const auto before = mallinfo2().uordblks;
    for (int count = 0; count < chunksAMinute; ++count) {
        speak();
        answer();
    }
    std::printf("%s, growth over a minute of audio both ways, kB: %.1f\n", name,
        (double(mallinfo2().uordblks) - double(before)) / 1024);
}

}

void measure(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    measure(QuillfernLiveProvider::Gemini, "Gemini");
    measure(QuillfernLiveProvider::OpenAIRealtime, "OpenAI");
}
