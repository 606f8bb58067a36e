#include "memory/GeminiLiveConversationTranscriptStore.h"
#include "memory/QuillfernWorkingContextManager.h"

#include <benchmark/benchmark.h>

namespace {

const QDateTime start(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC);

void appendTranscriptDelta(benchmark::State& state)
{
    using enum GeminiLiveTranscriptSpeaker;
    GeminiLiveConversationTranscriptStore conversation({});
    for (int turn = 0; turn < state.range(0); ++turn)
        conversation.appendChunk(
            "Open the file and look at its second line", turn % 2 ? User : Gemini, start);
    for (auto _ : state)
        benchmark::DoNotOptimize(conversation.appendChunk("of the text", User, start).size());
    state.SetComplexityN(state.range(0));
}

QuillfernWorkingContextSnapshot contextOf(qint64 size)
{
    QuillfernWorkingContextSnapshot context{
        .activePlan = QuillfernWorkingPlan{.titleText = "Plan"}};
    for (qint64 number = 0; number < size; ++number) {
        const QString text = "Number " + QString::number(number);
        context.summaryText += text + ' ';
        context.recentEvents.push_back(
            {text, QuillfernWorkingContextEventKind::UserQuestion, text, start});
        context.activePlan->steps.push_back({text, text, text});
    }
    return context;
}

void normalizeWorkingContext(benchmark::State& state)
{
    const SystemClock clock;
    const auto context = contextOf(state.range(0));
    QuillfernWorkingContextManager manager(clock);
    for (auto _ : state) {
        manager.replaceSnapshot(context);
        benchmark::DoNotOptimize(manager.promptText());
    }
    state.SetComplexityN(state.range(0));
}

BENCHMARK(appendTranscriptDelta)->Arg(10)->Arg(1000)->Arg(10000)->Complexity();
BENCHMARK(normalizeWorkingContext)->Arg(10)->Arg(1000)->Arg(10000)->Complexity();

}
