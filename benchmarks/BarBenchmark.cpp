#include "bar/control/AdaptiveBarPageState.h"
#include "bar/control/AdaptiveBarSurfaces.h"

#include <benchmark/benchmark.h>

namespace {

// An hour of talk: somebody else speaks every five seconds.
AdaptiveBarState afterAnHour()
{
    AdaptiveBarSessionTranscript::Entries entries;
    for (int id = 0; id < 720; ++id)
        entries.push_back({.id = id,
            .speaker = GeminiLiveTranscriptSpeaker(id % 2),
            .text = QString("Let us look at the next step of your plan. ").repeated(2)});
    AdaptiveBarState state;
    state.liveControl.liveSessionStatus = GeminiLiveSessionStatus::Connected;
    updateLiveTranscriptEntries(state, entries);
    state.content.sessionTranscript.earlierEntries =
        std::make_shared<AdaptiveBarSessionTranscript::Entries>(std::move(entries));
    return state;
}

// As the page gets it
void stateMessageAfterAnHour(benchmark::State& run)
{
    const AdaptiveBarState state = afterAnHour();
    for (auto _ : run) benchmark::DoNotOptimize(adaptiveBarPageState(state, {}, false).dump());
}
BENCHMARK(stateMessageAfterAnHour)->Unit(benchmark::kMillisecond);

}
