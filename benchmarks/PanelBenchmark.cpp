#include "Measuring.h"
#include "OwnProcesses.h"
#include "support/PrivateDisplay.h"
#include "support/SamplePanel.h"
#include "webpanel/WebPanelWindow.h"

#include <QApplication>

using namespace std::chrono_literals;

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
        mustCome(waitForPage(window.host(),
                     "performance.getEntriesByName('first-contentful-paint').length"),
            "the first paint");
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
        mustCome(process.waitForFinished() && !process.exitCode(), "the first panel");
        time = process.readAllStandardOutput().toDouble() - start;
    }
    return medianOf(times);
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
        mustCome(waitForPage(host, "received"), "the state in the page");
        time = evaluate(host, "received").toDouble() - start;
    }
    return medianOf(times);
}

}

void measure(int argc, char** argv)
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
        return;
    }

    waitFor(3s);
    printf("memory with one panel: %.0f MB\n", megabytes());
    const double before = processorSecondsOfAll();
    waitFor(5s);
    printf("processor while idle with a panel open: %.2f %%\n",
        (processorSecondsOfAll() - before) / 5 * 100);

    std::vector<std::unique_ptr<Panel>> others;
    for (int count = 0; count < 4; ++count)
        others.emplace_back(std::make_unique<Panel>(engine))->firstPaint();
    waitFor(3s);
    printf("memory with five panels: %.0f MB\n", megabytes());
    printf(
        "state message of 100 KB to the page's handler: %.1f ms\n", millisecondsToHandler(panel));
}
