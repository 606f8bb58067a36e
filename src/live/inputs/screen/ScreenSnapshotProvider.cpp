#include "ScreenSnapshotProvider.h"

#include "base/Localized.h"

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
    const Promise<QByteArray> frame;
    GeminiScreenShareStreamer streamer(GeminiLiveScreenQualityConfiguration::fromEnvironment(),
        m_applicationVisibilitySettings, m_installed);
    const Deadline deadline(m_clock, std::chrono::milliseconds(qint64(seconds * 1000)), stop);
    try {
        co_await streamer.start(
            [frame](const QByteArray& jpeg) { frame.resolve(jpeg); }, deadline.token());
        co_return co_await frame.result(deadline.token());
    } catch (const Cancelled&) {
        if (!deadline.hasPassed()) throw;
    }
    throw ScreenSnapshotProviderError(
        localized("Quillfern could not capture a current screen image. Try again."));
}
