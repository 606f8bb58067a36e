#include "Measuring.h"
#include "service/Service.h"
#include "support/CompanionStage.h"

#include <QProcess>

#include <cstdio>

using namespace std::chrono_literals;

namespace {

// Remembers the longest time that the main loop worked on one event. Processor time: other programs
// may take the thread's place meanwhile.
class MeasuringApplication : public QCoreApplication {
public:
    using QCoreApplication::QCoreApplication;

    bool notify(QObject* receiver, QEvent* event) override
    {
        if (QThread::currentThread() != thread()) return QCoreApplication::notify(receiver, event);
        const double start = processorSeconds(RUSAGE_THREAD);
        const bool isHandled = QCoreApplication::notify(receiver, event);
        longestStep = std::max(longestStep, 1000 * (processorSeconds(RUSAGE_THREAD) - start));
        return isHandled;
    }

    double longestStep = 0;
};

GeminiLiveSessionHistoryEntry conversation(QDateTime endedAt)
{
    GeminiLiveSessionHistoryEntry entry{.id = QUuid::createUuid(),
        .startedAt = endedAt.addSecs(-600),
        .endedAt = endedAt,
        .durationSeconds = 600,
        .endReason = "user_stopped",
        .summary = GeminiLiveSessionSummary{.titleText = "A session",
            .summaryText = QString("What was done in it. ").repeated(10),
            .nextSteps = {"Go on with the next step"}}};
    for (int line = 1; line <= 20; ++line)
        entry.transcriptEntries.push_back({line,
            line % 2 ? GeminiLiveTranscriptSpeaker::User : GeminiLiveTranscriptSpeaker::Gemini,
            QString("What a person or the model says in one go. ").repeated(2).trimmed()});
    return entry;
}

// Years of work: 10,000 sessions and 200 projects.
void fill(CompanionStage& program)
{
    const QDateTime now = program.clock.now();
    auto& projects = program.memory.projects;
    for (int number = 0; number < 200; ++number) {
        std::vector<QuillfernProjectPlanItem> plan;
        for (int step = 0; step < 20; ++step)
            plan.push_back({.id = QUuid::createUuid(),
                .title = "A step",
                .sortOrder = step,
                .createdAt = now,
                .updatedAt = now});
        program.storage.syncProjectCreation(
            projects.addProject({.title = "Project"}, now.addSecs(number), plan));
    }
    EntriesRequest<GeminiLiveSessionHistoryEntry> history;
    for (int number = 0; number < 10'000; ++number)
        history.entries.push_back(conversation(now.addSecs(-3600 * number)));
    const GeminiLiveServerStorageClient client(program.backend);
    runTask([&](std::stop_token stop) {
        return client.post(
            StorageRoutes::sessionHistorySync, history, *program.tokens->loadAccessToken(), stop);
    });
    program.finish();
}

}

void measure(int argc, char** argv)
{
    MeasuringApplication application(argc, argv);
    const QTemporaryDir folder;
    const QString store = folder.filePath("service.sqlite");
    Json session;
    {
        Service service(store);
        session = service.signIn().newSession("ada@example.org");
        CompanionStage program(QUrl(QString("http://127.0.0.1:%1").arg(service.listen(0))));
        program.signIn(session);
        mustCome(program.waitUntilLoaded(), "the empty service");
        fill(program);
    }

    QProcess service;
    service.start(SERVICE, {"--port", "0", "--data", store});
    mustCome(service.waitForReadyRead(), "the service");
    const QString address =
        QString::fromUtf8(service.readAllStandardOutput()).section(' ', -1).trimmed();

    std::vector<double> loads;
    std::vector<double> ends;
    double longestLoad = 0;
    double longestEnd = 0;
    for (int run = 0; run < 5; ++run) {
        CompanionStage program{QUrl(address), folder.filePath("unsent.sqlite")};
        application.longestStep = 0;
        auto start = std::chrono::steady_clock::now();
        program.signIn(session);
        while (program.storage.bootstrap().isLoading())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        loads.push_back(inMilliseconds(std::chrono::steady_clock::now() - start));
        longestLoad = std::max(longestLoad, application.longestStep);

        // A session ends: its entry is stored, and the whole list comes back.
        application.longestStep = 0;
        start = std::chrono::steady_clock::now();
        const auto entry = conversation(program.clock.now());
        program.memory.sessionHistory.add(entry);
        program.storage.syncSessionHistory(entry);
        program.finish();
        ends.push_back(inMilliseconds(std::chrono::steady_clock::now() - start));
        longestEnd = std::max(longestEnd, application.longestStep);
        mustCome(program.memory.sessionHistory.entries().size() == std::size_t(10'001 + run),
            "all sessions");
    }
    std::printf("loading 10,000 sessions and 200 projects: %.0f ms\n", medianOf(loads));
    std::printf("longest step of the main loop meanwhile: %.1f ms\n", longestLoad);
    std::printf("storing a session and taking in the new list: %.0f ms\n", medianOf(ends));
    std::printf("longest step of the main loop meanwhile: %.1f ms\n", longestEnd);

    service.terminate();
    service.waitForFinished();
}
