#include "projects/QuillfernProject.h"

#include <benchmark/benchmark.h>

static void decodeProjectList(benchmark::State& state)
{
    const QDateTime now(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC);
    std::vector<QuillfernProject> projects;
    for (int index = 0; index < state.range(); ++index)
        projects.push_back({.id = QUuid::createUuid(),
            .title = "Project " + QString::number(index),
            .summary = "A summary of the usual length, as people and plans give them.",
            .context = {{"template_updated_at", "2026-02-01"}, {"goal", "Finish it"}},
            .activeSessionID = QUuid::createUuid(),
            .createdAt = now,
            .updatedAt = now});
    const std::string text = toJson(projects).dump();
    for (auto _ : state)
        benchmark::DoNotOptimize(fromJson<std::vector<QuillfernProject>>(Json::parse(text)));
    state.SetComplexityN(state.range());
}
BENCHMARK(decodeProjectList)
    ->Name("decoding a full project list")
    ->Arg(10)
    ->Arg(1000)
    ->Arg(10000)
    ->Unit(benchmark::kMicrosecond)
    ->Complexity();
