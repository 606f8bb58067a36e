#include "backend/ServerSentEvents.h"
#include "backend/StorageRecords.h"
#include "base/JsonText.h"

#include <benchmark/benchmark.h>

// What the program loads when it starts: the projects, and the messages of their sessions.
static void decodeBootstrap(benchmark::State& state)
{
    const QDateTime now(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC);
    ProjectBundleResponse bundle;
    ProjectMessagesResponse messages;
    for (int project = 0; project < 200; ++project) {
        const QUuid id = QUuid::createUuid();
        bundle.projects.push_back({.id = id,
            .title = "Project " + QString::number(project),
            .activeSessionID = id,
            .createdAt = now,
            .updatedAt = now});
        bundle.sessions.push_back({.id = id,
            .projectID = id,
            .title = "Session",
            .lastActivityAt = now,
            .createdAt = now,
            .updatedAt = now});
        for (int message = 0; message < 50; ++message)
            messages.messages.push_back({.id = QUuid::createUuid(),
                .projectID = id,
                .sessionID = id,
                .text = QString("What a person or the model says in one go. ").repeated(5),
                .metadata = {{"source", "live"}},
                .sequence = message,
                .createdAt = now,
                .updatedAt = now});
    }
    const QByteArray bundleText = jsonText(toJson(bundle));
    const QByteArray messagesText = jsonText(toJson(messages));
    for (auto _ : state) {
        benchmark::DoNotOptimize(fromJson<ProjectBundleResponse>(parseJson(bundleText)));
        benchmark::DoNotOptimize(fromJson<ProjectMessagesResponse>(parseJson(messagesText)));
    }
    state.SetBytesProcessed(state.iterations() * (bundleText.size() + messagesText.size()));
}
BENCHMARK(decodeBootstrap)
    ->Name("decoding a bootstrap of 200 projects with 10,000 messages")
    ->Unit(benchmark::kMillisecond);

static void readEventStream(benchmark::State& state)
{
    const QByteArray stream = QByteArray("data: {\"phase\":\"searching\"}\n\n").repeated(100'000);
    for (auto _ : state) {
        ServerSentEvents events;
        for (qsizetype at = 0; at < stream.size(); at += state.range())
            benchmark::DoNotOptimize(events.read(stream.mid(at, state.range())));
    }
    state.SetBytesProcessed(state.iterations() * stream.size());
    state.SetItemsProcessed(state.iterations() * 100'000);
}
BENCHMARK(readEventStream)
    ->Name("reading an event stream in pieces of so many bytes")
    ->Arg(16)
    ->Arg(16'384)
    ->Unit(benchmark::kMillisecond);
