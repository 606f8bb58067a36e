#include "Measuring.h"
#include "OwnProcesses.h"
#include "bar/windows/AdaptiveBarDisplays.h"
#include "platform/linux/Xcb.h"
#include "support/AdaptiveBarWindowStage.h"
#include "support/PrivateDisplay.h"
#include "support/SamplePanel.h"
#include "support/ShownPanel.h"

#include <QApplication>
#include <QProcess>

namespace {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

const QColor paper("#f1f0e9");
const QString microphoneButton = "document.querySelector('.tool[aria-label=Pause]')";

QColor colorAt(QPoint place)
{
    xcb_connection_t* connection = displayConnection();
    const auto request = xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP,
        rootWindow(connection), int16_t(place.x()), int16_t(place.y()), 1, 1, ~0U);
    const XcbReply<xcb_get_image_reply_t> reply(xcb_get_image_reply(connection, request, nullptr));
    const uint8_t* pixel = xcb_get_image_data(reply.get());
    return {pixel[2], pixel[1], pixel[0]};
}

// The bar in a session, without a compositor and at the lower edge.
struct Bar : AdaptiveBarWindowStage {
    Bar()
    {
        screens = connectedBarScreens();
        bar.updatePositionFromWindowFrame(anchorPlaces(screens[0].visibleFrame)[7], screens[0]);
        bar.change(reveal);
        session->start();
        run();
        mustCome(
            waitForPage(shownPanel("adaptive-bar").host(), microphoneButton), "the microphone");
    }
};

// The middle of the microphone is empty, and crossed out while the session is paused.
double millisecondsToPixel(Bar& bar)
{
    const QPoint button = shownPanel("adaptive-bar").panelGeometry().topLeft()
        + pointOf(shownPanel("adaptive-bar").host(), microphoneButton);
    std::vector<double> times(31);
    for (double& time : times) {
        waitFor(200ms);
        const QColor before = colorAt(button);
        const auto start = steady_clock::now();
        bar.bar.change([](AdaptiveBarState& state) {
            state.liveControl.isLivePaused = !state.liveControl.isLivePaused;
        });
        mustCome(waitUntil([&] { return colorAt(button) != before; }), "the painted pixel");
        time = inMilliseconds(steady_clock::now() - start);
    }
    return medianOf(times);
}

void measureDrag(Bar& bar)
{
    bar.bar.change(presentSessionStartCard, std::nullopt);
    waitFor(1s);
    const WebPanelWindow& strip = shownPanel("adaptive-bar-menu");
    xcb_connection_t* connection = displayConnection();
    const auto movePointer = [connection](QPoint to) {
        xcb_warp_pointer(connection, XCB_NONE, rootWindow(connection), 0, 0, 0, 0, int16_t(to.x()),
            int16_t(to.y()));
        xcb_flush(connection);
    };
    const QPoint start = strip.pos();
    const QPoint held = start + QPoint(3, 3);
    movePointer(held);
    waitFor(100ms);
    QProcess::execute("xdotool", {"mousedown", "1"});

    // By the server's own account
    const auto isAt = [connection](const WebPanelWindow& window, QPoint place) {
        const auto request = xcb_translate_coordinates(
            connection, xcb_window_t(window.winId()), rootWindow(connection), 0, 0);
        const XcbReply<xcb_translate_coordinates_reply_t> reply(
            xcb_translate_coordinates_reply(connection, request, nullptr));
        return QPoint(reply->dst_x, reply->dst_y) == place;
    };

    constexpr int moves = 300;
    int late = 0;
    double busy = 0;
    for (int move = 0; move < moves; ++move) {
        const QPoint offset(move % 100 - 50, -(move % 60) - 5);
        const double before = processorSeconds(RUSAGE_THREAD);
        movePointer(held + offset);
        waitFor(8ms);
        busy += processorSeconds(RUSAGE_THREAD) - before;
        if (!isAt(strip, start + offset)
            || !isAt(shownPanel("adaptive-bar"), start + offset + QPoint(0, 54)))
            ++late;
    }
    QProcess::execute("xdotool", {"mouseup", "1"});
    printf("drag, windows not at the pointer 8 ms after a move: %.1f %%\n", 100.0 * late / moves);
    printf("drag, main thread for one move: %.2f ms\n", busy * 1000 / moves);
    waitFor(500ms);
}

double unpaintedMilliseconds(Bar& bar)
{
    bar.bar.updatePositionFromWindowFrame(
        anchorPlaces(bar.screens[0].visibleFrame)[7], bar.screens[0]);
    waitFor(500ms);
    const QPoint inPanel =
        shownPanel("adaptive-bar").panelGeometry().bottomLeft() + QPoint(160, -4);
    double unpainted = 0;
    for (int change = 0; change < 20; ++change) {
        change % 2 ? bar.bar.change(expand) : bar.bar.minimize();
        auto last = steady_clock::now();
        for (const auto end = last + 400ms; last < end;) {
            QCoreApplication::processEvents();
            const auto now = steady_clock::now();
            if (colorAt(inPanel) != paper) unpainted += inMilliseconds(now - last);
            last = now;
        }
    }
    return unpainted / 20;
}

double percentOfCore(std::chrono::seconds time)
{
    waitFor(3s);
    const double before = processorSecondsOfAll();
    waitFor(time);
    return (processorSecondsOfAll() - before) / double(time.count()) * 100;
}

}

void measure(int argc, char** argv)
{
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox);
    prepareWebPanels();
    QApplication application(argc, argv);
    Bar bar;
    printf("live status to the painted pixel: %.0f ms\n", millisecondsToPixel(bar));
    measureDrag(bar);
    printf(
        "between small bar and card, no panel painted for: %.1f ms\n", unpaintedMilliseconds(bar));
    bar.bar.change([](AdaptiveBarState& state) { state.liveControl.isThinking = true; });
    printf("processor while the frond moves: %.1f %%\n", percentOfCore(5s));
    bar.session->stop();
    bar.run();
    bar.bar.change(resetToIdleMinimized);
    printf("processor while idle: %.2f %%\n", percentOfCore(5s));
}
