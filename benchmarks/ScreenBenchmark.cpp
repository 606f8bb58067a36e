#include "Measuring.h"
#include "live/inputs/screen/GeminiScreenShareStreamer.h"
#include "live/inputs/screen/JpegEncoder.h"
#include "live/inputs/screen/ScreenComposer.h"
#include "support/PrivateDisplay.h"
#include "support/RunTask.h"

using namespace std::chrono_literals;

namespace {

const QRect screen(0, 0, 1920, 1080);

// Windows full of text, as on a working day.
class Terminals {
public:
    explicit Terminals(int count)
    {
        for (int number = 0; number < count; ++number) {
            auto& terminal = m_terminals.emplace_back(std::make_unique<QProcess>());
            terminal->start("xterm",
                {"-geometry", QString("150x45+%1+%2").arg(number * 120).arg(number * 50), "-e",
                    "ls -l /usr/bin | tail -n 44; echo; exec sleep 1000"});
        }
    }
    ~Terminals()
    {
        for (const auto& terminal : m_terminals) terminal->terminate(), terminal->waitForFinished();
    }

private:
    std::vector<std::unique_ptr<QProcess>> m_terminals;
};

void measureFrames(
    const char* name, const InstalledApplications& installed, const ScreenVisibility& visibility)
{
    const XcbConnection connection = openXcbConnection();
    ScreenComposer composer(connection.get(), installed, screen);
    JpegEncoder encoder(GeminiLiveScreenQualityConfiguration().jpegCompressionFactor);
    std::vector<double> times;
    qsizetype size = 0;
    while (times.size() < 200) {
        const auto begin = std::chrono::steady_clock::now();
        const QImage image = composer.compose(visibility);
        if (image.isNull()) {
            std::this_thread::sleep_for(100ms); // windows are painting
            continue;
        }
        size = encoder.encode(image).size();
        times.push_back(inMilliseconds(std::chrono::steady_clock::now() - begin));
    }
    printf("%s: median %.1f ms, worst %.1f ms, %lld KB\n", name, medianOf(times),
        std::ranges::max(times), (long long)(size / 1024));
}

void measureIdleSession(const ScreenCaptureApplicationVisibilitySettings& settings,
    const InstalledApplications& installed)
{
    GeminiScreenShareStreamer streamer({}, settings, installed);
    struct : LiveScreen::Listener {
        void onJPEGFrame(const QByteArray&) override { hasFrame = true; }
        void onStoppedWithError(const QString&) override { }
        bool hasFrame = false;
    } listener;
    runTask([&](std::stop_token stop) { return streamer.start(listener, stop); });
    mustCome(waitUntil([&] { return listener.hasFrame; }), "a picture of the screen");
    const double all = processorSeconds(RUSAGE_SELF);
    const double main = processorSeconds(RUSAGE_THREAD);
    waitFor(10s);
    printf("processor while sharing an unchanged screen: %.2f %%, main thread %.2f %%\n",
        (processorSeconds(RUSAGE_SELF) - all) * 10, (processorSeconds(RUSAGE_THREAD) - main) * 10);
}

}

void measure(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    const PrivateDisplay display(PrivateDisplay::WindowManager::Openbox, "1920x1080x24");
    const Terminals terminals(10);
    Settings settings;
    Notifications notifications;
    const InstalledApplications installed;
    const Published<std::vector<ApplicationIdentity>> running;
    const ScreenCaptureApplicationVisibilitySettings visibility(
        settings, notifications, installed, running);

    using enum ScreenCaptureApplicationVisibilityMode;
    const XcbConnection connection = openXcbConnection();
    while (clientWindows(connection.get()).size() < 10) std::this_thread::sleep_for(10ms);
    measureFrames("1920x1080 frame to JPEG", installed, {HideSelectedApplications, {}});
    measureFrames("the same with an application hidden", installed,
        {HideSelectedApplications, {"org.example.Secret"}});
    measureIdleSession(visibility, installed);
}
