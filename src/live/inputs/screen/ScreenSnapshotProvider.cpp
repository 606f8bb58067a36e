#include "ScreenSnapshotProvider.h"

#include "base/Localized.h"

namespace {
struct FirstFrame : LiveScreen::Listener {
    void onJPEGFrame(const QByteArray& frame) override { jpeg.resolve(frame); }
    void onStoppedWithError(const QString&) override { } // the time runs out
    Promise<QByteArray> jpeg;
};
}

ScreenSnapshotProvider::ScreenSnapshotProvider(
    const ScreenCaptureApplicationVisibilitySettings& applicationVisibilitySettings,
    const InstalledApplications& installed, Clock& clock)
    : m_applicationVisibilitySettings(applicationVisibilitySettings)
    , m_installed(installed)
    , m_clock(clock)
{
}

Task<QByteArray> ScreenSnapshotProvider::captureJPEGFrame(
    double timeoutSeconds, std::stop_token stop) const
{
    constexpr double hour = 3600;
    const double seconds = timeoutSeconds > 1 ? std::min(timeoutSeconds, hour) : 1;
    FirstFrame frame;
    GeminiScreenShareStreamer streamer(GeminiLiveScreenQualityConfiguration::fromEnvironment(),
        m_applicationVisibilitySettings, m_installed);
    const Deadline deadline(m_clock, std::chrono::milliseconds(qint64(seconds * 1000)), stop);
    try {
        co_await streamer.start(frame, deadline.token());
        co_return co_await frame.jpeg.result(deadline.token());
    } catch (const Cancelled&) {
        if (!deadline.hasPassed()) throw;
    }
    throw ScreenSnapshotProviderError(
        localized("Quillfern could not capture a current screen image. Try again."));
}
