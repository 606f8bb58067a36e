#include "Measuring.h"
#include "OwnProcesses.h"
#include "panels/ChallengePanelManager.h"
#include "panels/HistoryPanelManager.h"
#include "panels/MenuBarPanelManager.h"
#include "panels/OnboardingPanelManager.h"
#include "panels/StartProjectPanelManager.h"
#include "support/PanelStage.h"
#include "support/PrivateDisplay.h"
#include "support/SamplePanel.h"
#include "support/ShownPanel.h"

#include <QApplication>
#include <QWebEngineView>

// The companion panel as the tray icon opens it, and what all panels need together.

namespace {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

struct Panels : PanelStage {
    MenuBarPanelManager menuBar{companionPanelServices(),
        {.showOnboarding = [](OnboardingStep) { },
            .showHistory = [](HistoryPanelTab) { },
            .showChallenges = [] { }}};
    HistoryPanelManager history{panelServices()};
    ChallengePanelManager challenges{panelServices()};
    StartProjectPanelManager startProject{panelServices()};
    OnboardingPanelManager onboarding{
        panelServices(), {.onCompleted = [] { }, .quit = [] { }, .quitAndReopen = [] { }}};
};

// Until the page has drawn a frame with its contents.
void waitForFrame(const QString& surface)
{
    WebPanelHost& host = shownPanel(surface).host();
    mustCome(waitForPage(host, "document.querySelector('main')"), "the page");
    evaluate(host,
        "isDrawn = false;"
        "requestAnimationFrame(() => requestAnimationFrame(() => isDrawn = true)); 0");
    mustCome(waitForPage(host, "isDrawn"), "its first frame");
}

double millisecondsToPanel(Panels& panels)
{
    const auto start = steady_clock::now();
    panels.menuBar.showPanel(); // as a click on the tray icon does
    waitForFrame("companion");
    return inMilliseconds(steady_clock::now() - start);
}

double millisecondsToPanelAgain(Panels& panels)
{
    std::vector<double> times(11);
    for (double& time : times) {
        panels.menuBar.hidePanel();
        waitFor(300ms);
        time = millisecondsToPanel(panels);
    }
    return medianOf(times);
}

double idlePercent()
{
    waitFor(3s);
    const double before = processorSecondsOfAll();
    waitFor(5s);
    return (processorSecondsOfAll() - before) / 5 * 100;
}

double megabytesOfAllPanels(Panels& panels)
{
    panels.history.show(HistoryPanelTab::Projects);
    waitForFrame("history");
    panels.challenges.show();
    panels.startProject.show();
    panels.onboarding.show(OnboardingStep::SignIn);
    waitFor(5s);
    return megabytes();
}

// As many web views of the same size, with an empty page each.
double megabytesOfBareViews()
{
    std::vector<std::unique_ptr<QWebEngineView>> views;
    for (int count = 0; count < 5; ++count) {
        auto& view = views.emplace_back(std::make_unique<QWebEngineView>());
        view->resize(320, 380);
        view->setHtml("<p>Hello");
        view->show();
    }
    waitFor(5s);
    return megabytes();
}

}

void measure(int argc, char** argv)
{
    const bool hasBareViews = argc == 2 && strcmp(argv[1], "--bare") == 0;
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    if (!hasBareViews) {
        QProcess bare;
        bare.start(QString::fromLocal8Bit(argv[0]), {"--bare"});
        mustCome(bare.waitForFinished() && !bare.exitCode(), "the bare web views");
        printf("%s", bare.readAllStandardOutput().constData());
    }

    qputenv("QT_QPA_PLATFORM", "xcb");
    prepareWebPanels();
    QApplication application(argc, argv);
    if (hasBareViews) {
        printf("memory with five bare web views: %.0f MB\n", megabytesOfBareViews());
        return;
    }

    Panels panels;
    printf("tray icon to the first painted panel: %.0f ms\n", millisecondsToPanel(panels));
    printf("the same when it was open before: %.0f ms\n", millisecondsToPanelAgain(panels));
    printf("processor while idle with the companion panel: %.2f %%\n", idlePercent());
    printf("memory with all five panels: %.0f MB\n", megabytesOfAllPanels(panels));
}
