#include "support/PrivateDisplay.h"
#include "support/SamplePanel.h"
#include "webpanel/WebPanelWindow.h"

#include <QApplication>
#include <QDir>

#include <algorithm>
#include <numeric>

namespace {

double millisecondsSince1970()
{
    using namespace std::chrono;
    return duration<double, std::milli>(system_clock::now().time_since_epoch()).count();
}

struct Panel {
    explicit Panel(WebPanelEngine& engine) : window(engine, "sample", controller.page)
    {
        window.setPanelGeometry({400, 200, 320, 380});
        window.show();
    }
    // When the page first showed something, as Chromium tells it.
    double firstPaint()
    {
        waitForPage(window.host(), "performance.getEntriesByName('first-contentful-paint').length");
        return evaluate(window.host(),
            "performance.timeOrigin"
            " + performance.getEntriesByName('first-contentful-paint')[0].startTime")
            .toDouble();
    }

    SampleController controller;
    WebPanelWindow window;
};

// Starts this program anew, which then only prints when its panel was painted.
constexpr char paintOnly[] = "--paint-only";
double millisecondsToFirstPanel(const QString& program)
{
    std::vector<double> times(9);
    for (double& time : times) {
        QProcess process;
        const double start = millisecondsSince1970();
        process.start(program, {paintOnly});
        process.waitForFinished();
        time = process.readAllStandardOutput().toDouble() - start;
    }
    std::ranges::sort(times);
    return times[times.size() / 2];
}

double millisecondsToHandler(Panel& panel)
{
    WebPanelHost& host = panel.window.host();
    evaluate(host, R"(
        const receive = __quillfern.receive;
        __quillfern.receive = (message) => {
            receive(message);
            window.received = performance.timeOrigin + performance.now();
        }; 0)");
    panel.controller.state.change([](Json& state) {
        for (int step = 0; step < 1000; ++step)
            state["steps"].push_back({{"status", "pending"}, {"title", std::string(66, 'x')}});
    });
    int changes = 0;

    std::vector<double> times(21);
    for (double& time : times) {
        panel.controller.state.change([&](Json& state) { state["name"] = ++changes; });
        evaluate(host, "window.received = 0");
        const double start = millisecondsSince1970();
        panel.controller.page.sendNow();
        waitForPage(host, "received");
        time = evaluate(host, "received").toDouble() - start;
    }
    std::ranges::sort(times);
    return times[times.size() / 2];
}

// This process and those that Chromium has started for it.
std::vector<QString> ownProcesses()
{
    std::vector<QString> processes = {QString::number(getpid())};
    for (std::size_t index = 0; index < processes.size(); ++index) {
        const QDir tasks("/proc/" + processes[index] + "/task");
        for (const QString& task : tasks.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
            QFile children(tasks.filePath(task + "/children"));
            if (!children.open(QIODevice::ReadOnly)) continue;
            for (const QByteArray& child : children.readAll().simplified().split(' '))
                if (!child.isEmpty()) processes.push_back(child);
        }
    }
    std::erase_if(processes, [](const QString& process) {
        const QString program = QFileInfo("/proc/" + process + "/exe").symLinkTarget();
        return program.endsWith("/Xvfb") || program.endsWith("/openbox");
    });
    return processes;
}

double sumOverProcesses(const std::function<double(const QString& folder)>& value)
{
    const auto processes = ownProcesses();
    return std::accumulate(processes.begin(), processes.end(), 0.0,
        [&](double sum, const QString& process) { return sum + value("/proc/" + process); });
}

double megabytes()
{
    return sumOverProcesses([](const QString& folder) {
        QFile file(folder + "/smaps_rollup");
        if (!file.open(QIODevice::ReadOnly)) return 0.0;
        const QByteArray rollup = file.readAll();
        const QByteArray shared = rollup.mid(rollup.indexOf("Pss:") + 4);
        return shared.left(shared.indexOf("kB")).trimmed().toDouble() / 1024;
    });
}

// To the nanosecond: an idle panel needs less than a tick of the usual counter.
double processorSeconds()
{
    return sumOverProcesses([](const QString& folder) {
        double nanoseconds = 0;
        const QDir tasks(folder + "/task");
        for (const QString& task : tasks.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
            QFile file(tasks.filePath(task + "/schedstat"));
            if (file.open(QIODevice::ReadOnly))
                nanoseconds += file.readAll().split(' ')[0].toDouble();
        }
        return nanoseconds / 1e9;
    });
}

void rest(int seconds)
{
    QEventLoop loop;
    QTimer::singleShot(seconds * 1000, &loop, &QEventLoop::quit);
    loop.exec();
}

}

int main(int argc, char** argv)
{
    std::optional<PrivateDisplay> display;
    const bool paintsOnly = argc == 2 && strcmp(argv[1], paintOnly) == 0;
    if (!paintsOnly) {
        display.emplace(PrivateDisplay::WindowManager::Openbox);
        printf("process start to first painted panel: %.0f ms\n",
            millisecondsToFirstPanel(QString::fromLocal8Bit(argv[0])));
    }

    prepareWebPanels();
    QApplication application(argc, argv);
    WebPanelEngine engine(PAGES, [](const QUrl&) { });
    Panel panel(engine);
    const double painted = panel.firstPaint();
    if (paintsOnly) {
        printf("%f\n", painted);
        return 0;
    }

    printf(
        "state message of 100 KB to the page's handler: %.1f ms\n", millisecondsToHandler(panel));

    panel.window.host().sendMessage("sample/state", {{"steps", Json::array()}});
    rest(3);
    printf("memory with one panel: %.0f MB\n", megabytes());
    const double before = processorSeconds();
    rest(5);
    printf("processor while idle with a panel open: %.2f %%\n",
        (processorSeconds() - before) / 5 * 100);

    std::vector<std::unique_ptr<Panel>> others;
    for (int count = 0; count < 4; ++count)
        others.emplace_back(std::make_unique<Panel>(engine))->firstPaint();
    rest(3);
    printf("memory with five panels: %.0f MB\n", megabytes());
}
