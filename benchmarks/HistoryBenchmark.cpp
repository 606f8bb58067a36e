#include "Measuring.h"
#include "panels/HistoryPanelManager.h"
#include "support/PanelStage.h"
#include "support/PrivateDisplay.h"
#include "support/SamplePanel.h"

#include <QApplication>

// The history panel with ten thousand saved sessions of forty lines each.

namespace {

// Knows how long the main thread has worked at a time. Other programs' work doesn't count.
class MeasuredApplication : public QApplication {
public:
    using QApplication::QApplication;

    double longestStep = 0; // milliseconds

    bool notify(QObject* receiver, QEvent* event) override
    {
        if (std::exchange(m_isBusy, true)) return QApplication::notify(receiver, event);
        const double start = processorSeconds(RUSAGE_THREAD);
        const bool result = QApplication::notify(receiver, event);
        longestStep = std::max(longestStep, (processorSeconds(RUSAGE_THREAD) - start) * 1000);
        m_isBusy = false;
        return result;
    }

private:
    bool m_isBusy = false;
};

SessionHistoryEntries longHistory(const QDateTime& now)
{
    std::vector<GeminiLiveSessionHistoryEntry> entries(10'000);
    for (std::size_t index = 0; index < entries.size(); ++index) {
        auto& entry = entries[index];
        entry.id = QUuid::createUuid();
        entry.startedAt = entry.endedAt = now.addSecs(-3600 * qint64(index));
        entry.durationSeconds = 1200;
        for (int line = 0; line < 40; ++line)
            entry.transcriptEntries.push_back({.id = line,
                .speaker = GeminiLiveTranscriptSpeaker(line % 2),
                .text = "It looks in the wrong folder. The two lines to change are on the card."});
    }
    return normalizedSessionHistory(std::move(entries), {});
}

WebPanelHost& historyPage()
{
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* panel = dynamic_cast<WebPanelWindow*>(window)) return panel->host();
    throw std::runtime_error("no panel");
}

// The longest time between two frames while the list is scrolled for three seconds.
double longestFrame(WebPanelHost& host)
{
    evaluate(host, R"((() => {
        frames = [];
        const list = document.querySelector('.long-list');
        const start = performance.now();
        const scroll = (time) => {
            frames.push(time);
            list.scrollTop += 120;
            if (time < start + 3000) requestAnimationFrame(scroll);
            else isDone = true;
        };
        isDone = false;
        requestAnimationFrame(scroll);
    })(), 0)");
    mustCome(waitForPage(host, "isDone"), "the end of the list");
    return evaluate(host, "Math.max(...frames.slice(1).map((time, index) => time - frames[index]))")
        .toDouble();
}

}

void measure(int argc, char** argv)
{
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    qputenv("QT_QPA_PLATFORM", "xcb");
    prepareWebPanels();
    MeasuredApplication application(argc, argv);
    PanelStage stage;
    CompanionManager& companion = *stage.companion;
    const auto project = companion.projects().addProject({.title = "Blog"});
    companion.memory().sessionHistory.replace(longHistory(stage.clock.now()));

    // The first page of all starts the web engine.
    SampleController sample;
    WebPanelHost other(stage.engine, "sample", sample.page);
    other.load();
    mustCome(waitForPage(other, "document.querySelector('.panel')"), "the first page");

    HistoryPanelManager history(stage.panelServices());
    application.longestStep = 0;
    const auto start = std::chrono::steady_clock::now();
    history.show(HistoryPanelTab::SessionHistory);
    WebPanelHost& host = historyPage();
    mustCome(
        waitForPage(host, "document.querySelector('[aria-setsize=\"10000\"]')"), "the sessions");
    evaluate(host,
        "isDrawn = false;"
        "requestAnimationFrame(() => requestAnimationFrame(() => isDrawn = true)); 0");
    mustCome(waitForPage(host, "isDrawn"), "the first frame");
    printf("history to its first frame: %.0f ms\n",
        inMilliseconds(std::chrono::steady_clock::now() - start));
    printf("longest step on the main thread meanwhile: %.1f ms\n", application.longestStep);

    application.longestStep = 0;
    printf("longest frame while it scrolls: %.1f ms\n", longestFrame(host));

    // As a session does that works on a plan
    QTimer changes;
    int count = 0;
    changes.callOnTimeout([&] {
        companion.memory().projects.renameProject(
            project.projectID, "Blog " + QString::number(++count), stage.clock.now());
    });
    changes.start(100);
    printf("the same while projects change: %.1f ms\n", longestFrame(host));
    printf("longest step on the main thread meanwhile: %.1f ms\n", application.longestStep);
}
