#include "Measuring.h"
#include "support/LiveCompanionStage.h"

#include <cstdio>

using namespace std::chrono_literals;

namespace {

// Years of work: 10,000 sessions and 200 projects.
void fill(CompanionManager& companion, const QDateTime& now)
{
    SessionHistoryEntries sessions;
    for (int number = 0; number < 10'000; ++number) {
        const QDateTime endedAt = now.addSecs(-3600 * number);
        GeminiLiveSessionHistoryEntry entry{.id = QUuid::createUuid(),
            .startedAt = endedAt.addSecs(-600),
            .endedAt = endedAt,
            .endReason = "user_stopped"};
        for (int line = 1; line <= 20; ++line)
            entry.transcriptEntries.push_back(
                {line, GeminiLiveTranscriptSpeaker::User, "What a person says in one go."});
        sessions.push_back(std::make_shared<const GeminiLiveSessionHistoryEntry>(std::move(entry)));
    }
    companion.memory().sessionHistory.replace(std::move(sessions));
    for (int number = 0; number < 200; ++number) {
        std::vector<QuillfernProjectPlanItem> plan(20);
        for (auto& item : plan) item = {.id = QUuid::createUuid(), .title = "A step"};
        companion.memory().projects.addProject({.title = "Project"}, now, plan);
    }
}

double millisecondsOf(const std::function<void()>& step)
{
    const auto start = std::chrono::steady_clock::now();
    step();
    return inMilliseconds(std::chrono::steady_clock::now() - start);
}

}

// The network and the model answer nothing here: this is what the program does by itself.
void measure(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    LiveCompanionStage stage;
    CompanionManager& companion = *stage.companion;
    fill(companion, stage.clock.now());
    stage.run();

    std::vector<double> starts;
    std::vector<double> ends;
    for (int session = 0; session < 10; ++session) {
        starts.push_back(millisecondsOf([&] { companion.startLiveMode(); }));
        stage.run();
        for (int line = 0; line < 360; ++line) { // an hour's talk
            stage.model().onInterrupted(); // the last answer
            stage.model().onInputTranscript("What a person says in one go, and how it ends.");
            stage.model().onOutputTranscript("What the model answers, in two or three sentences.");
            stage.model().onModelTurnComplete();
            stage.run(1s);
        }
        ends.push_back(millisecondsOf([&] {
            companion.stopSession();
            stage.run();
        }));
    }
    mustCome(companion.state().sessionHistoryEntries().size() == 10'010, "all sessions");
    std::printf("start of a session, median ms: %.1f\n", medianOf(starts));
    std::printf("end of a session, median ms: %.1f\n", medianOf(ends));
    std::printf("end of a session, worst ms: %.1f\n", *std::ranges::max_element(ends));
}
