#include "live/inputs/screen/GeminiScreenShareStreamer.h"

#include "OpenResources.h"
#include "TestApplication.h"
#include "VisibilityFixture.h"
#include "live/inputs/screen/ScreenSnapshotProvider.h"
#include "support/RunTask.h"

#include <QImage>
#include <QThread>

using namespace std::chrono_literals;

namespace {

class ScreenShare : public VisibilityFixture, LiveScreen::Listener {
protected:
    struct Frame {
        std::chrono::steady_clock::time_point time;
        QImage image;
    };

    void onJPEGFrame(const QByteArray& jpeg) override
    {
        frames.push_back({std::chrono::steady_clock::now(), QImage::fromData(jpeg)});
    }
    void onVisibilityChanged() override { ++visibilityChanges; }
    void onStoppedWithError(const QString& message) override
    {
        errors << message;
        streamer.stop();
    }

    Task<> start(std::stop_token stop) { return streamer.start(*this, stop); }
    void start()
    {
        runTask([this](std::stop_token stop) { return start(stop); });
    }

    // JPEG doesn't keep colours to the bit.
    static int countRed(const QImage& image)
    {
        int found = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                found += qRed(image.pixel(x, y)) > 150 && qGreen(image.pixel(x, y)) < 90;
        return found;
    }

    std::vector<Frame> frames;
    int visibilityChanges = 0;
    QStringList errors;
    GeminiScreenShareStreamer streamer{{}, visibility, installed};
};

TEST_F(ScreenShare, SendsWhatChangesOnceASecondAndObeysTheUserAtOnce)
{
    TestApplication application;
    application.run("window Secret 0 0 400 400 ffff0000");
    const auto begin = std::chrono::steady_clock::now();
    start();
    ASSERT_TRUE(waitUntil([this] { return !frames.empty(); }));
    EXPECT_EQ(frames[0].image.size(), QSize(1920, 1200));
    EXPECT_EQ(streamer.selectedCapturePixelSize(), QSize(1920, 1200));
    EXPECT_EQ(streamer.selectedScreen()->frame, QRect(0, 0, 1280, 800));
    EXPECT_NEAR(countRed(frames[0].image), 600 * 600, 5000);

    application.run("move 400 0");
    ASSERT_TRUE(waitUntil([this] { return frames.size() == 2; }));
    // Not from the first frame's arrival: an image is taken a second after the last was taken, and
    // how long it travels depends on the machine.
    EXPECT_GE(frames[1].time - begin, 1s);
    EXPECT_EQ(visibilityChanges, 0);
    visibility.addApplication("Secret");
    EXPECT_EQ(visibilityChanges, 1);
    application.run("move 600 0");
    ASSERT_TRUE(waitUntil([this] { return frames.size() == 3; }));
    EXPECT_EQ(countRed(frames[2].image), 0);
    streamer.requestFrame(); // nothing changes
    EXPECT_TRUE(waitUntil([this] { return frames.size() == 4; }));
}

TEST_F(ScreenShare, APictureThatIsUnderWayShowsNothingThatWasJustHidden)
{
    TestApplication application;
    application.run("window Secret 0 0 400 400 ffff0000");
    start();
    QThread::sleep(1); // it waits for the main loop now
    visibility.addApplication("Secret");
    ASSERT_TRUE(waitUntil([this] { return !frames.empty(); }));
    EXPECT_EQ(countRed(frames[0].image), 0);
}

TEST_F(ScreenShare, SharesTheDisplayUnderThePointer)
{
    const XcbConnection connection = openXcbConnection();
    xcb_connection_t* const x = connection.get();
    const auto arrange = [](const QStringList& change) {
        EXPECT_EQ(QProcess::execute("xrandr", change), 0);
    };
    const QStringList plugInRight{"--setmonitor", "right", "780/100x800/100+500+0", "none"};
    arrange({"--setmonitor", "left", "500/100x800/100+0+0", "screen"});
    arrange(plugInRight);

    const struct {
        int16_t pointer;
        const char* name;
        QSize frameSize;
    } cases[] = {{100, "left", {1200, 1920}}, {600, "right", {1872, 1920}}};
    std::set<quint32> numbers;
    for (const auto& [pointer, name, frameSize] : cases) {
        xcb_warp_pointer(x, 0, rootWindow(x), 0, 0, 0, 0, pointer, 10);
        xcb_flush(x);
        start();
        EXPECT_EQ(streamer.selectedScreen()->name, name);
        EXPECT_EQ(streamer.selectedCapturePixelSize(), frameSize);
        numbers.insert(streamer.selectedScreen()->number);
    }
    EXPECT_EQ(numbers.size(), 2);

    // But a preferred one for as long as it is there
    streamer.preferScreen(streamer.selectedScreen()->number);
    xcb_warp_pointer(x, 0, rootWindow(x), 0, 0, 0, 0, 100, 10);
    xcb_flush(x);
    for (const auto& [change, name] :
        {std::pair(QStringList{"--delmonitor", "right"}, "left"), {plugInRight, "right"}}) {
        errors.clear();
        arrange(change);
        ASSERT_TRUE(waitUntil([this] { return !errors.empty(); }));
        start();
        EXPECT_EQ(streamer.selectedScreen()->name, name);
    }
}

TEST_F(ScreenShare, StartsAndStopsInAnyOrderAndLeavesNothing)
{
    start();
    ASSERT_TRUE(waitUntil([this] { return !frames.empty(); })); // Qt keeps threads for scaling
    streamer.stop();
    const auto before = openResources();
    int cancelled = 0;
    for (int round = 0; round < 100; ++round) {
        TaskSlot job;
        bool isOver = false;
        job.start([&](std::stop_token stop) -> Task<> {
            try {
                co_await start(stop);
            } catch (const Cancelled&) {
                ++cancelled;
            }
            isOver = true;
        });
        QCoreApplication::processEvents();
        if (round % 4 == 0) waitUntil([&] { return isOver; });
        if (round % 4 == 1) QCoreApplication::processEvents();
        if (round % 5 != 4) streamer.stop();
        EXPECT_TRUE(waitUntil([&] { return isOver; }));
        streamer.stop();
        EXPECT_FALSE(streamer.selectedScreen());
    }
    EXPECT_GT(cancelled, 0);
    EXPECT_EQ(openResources(), before);
}

TEST_F(ScreenShare, TellsWhenTheDisplayGoesUnlessItWasStopped)
{
    const auto threads = openResources().first;
    start();
    display.endServer();
    EXPECT_TRUE(waitUntil([&] { return !errors.empty(); }));
    EXPECT_THROW(start(), GeminiScreenShareStreamerError);

    auto next = std::make_unique<PrivateDisplay>();
    start();
    next.reset();
    while (openResources().first > threads) { } // its error waits for the main loop now
    streamer.stop();
    const PrivateDisplay last;
    start();
    ASSERT_TRUE(waitUntil([this] { return !frames.empty(); }));
    EXPECT_EQ(errors.size(), 1);
    EXPECT_TRUE(streamer.selectedScreen());
}

TEST_F(ScreenShare, SnapshotsDoNotDisturbEachOther)
{
    SystemClock clock;
    const ScreenSnapshotProvider provider(visibility, installed, clock);
    QByteArray snapshot =
        runTask([&](std::stop_token stop) { return provider.captureJPEGFrame(6, stop); });
    const auto before = openResources();
    TaskSlot cancelled;
    TaskSlot kept;
    const auto take = [&](std::stop_token stop) -> Task<> {
        snapshot = co_await provider.captureJPEGFrame(6, stop);
    };
    snapshot.clear();
    cancelled.start(take);
    kept.start(take);
    QCoreApplication::processEvents();
    cancelled.cancel();
    EXPECT_TRUE(waitUntil([&] { return !kept.isRunning(); }));
    EXPECT_EQ(QImage::fromData(snapshot).size(), QSize(1920, 1200));
    EXPECT_EQ(openResources(), before);
}

TEST_F(ScreenShare, SnapshotGivesUpAfterASecondAtLeast)
{
    TestApplication application; // it has to paint itself before there is an image
    application.run("window Application 0 0 400 400 ffff0000");
    ManualClock clock(QDateTime::fromString("2026-03-01T09:00:00Z", Qt::ISODate));
    const ScreenSnapshotProvider provider(visibility, installed, clock);
    for (const double timeout : {0.2, std::nan(""), 1.0}) {
        QString error;
        TaskSlot job;
        job.start([&](std::stop_token stop) -> Task<> {
            try {
                co_await provider.captureJPEGFrame(timeout, stop);
            } catch (const ScreenSnapshotProviderError& failure) {
                error = failure.what();
            }
        });
        clock.advance(999ms);
        EXPECT_TRUE(job.isRunning());
        clock.advance(1ms);
        EXPECT_EQ(error, "Quillfern could not capture a current screen image. Try again.");
    }
}

TEST_F(ScreenShare, SnapshotFailsAtOnceWithoutADisplay)
{
    display.endServer();
    SystemClock clock;
    const ScreenSnapshotProvider provider(visibility, installed, clock);
    try {
        runTask([&](std::stop_token stop) { return provider.captureJPEGFrame(6, stop); });
        ADD_FAILURE();
    } catch (const GeminiScreenShareStreamerError& error) {
        EXPECT_STREQ(error.what(), "No display is available for screen sharing.");
    }
}

}
