#pragma once

#include "GeminiScreenShareStreamer.h"
#include "base/Clock.h"

class ScreenSnapshotProviderError : public std::runtime_error {
public:
    explicit ScreenSnapshotProviderError(const QString& message)
        : runtime_error(message.toStdString())
    {
    }
};

// Takes one image of the display under the pointer, under the same rules as the live stream.
class ScreenSnapshotProvider {
public:
    ScreenSnapshotProvider(
        const ScreenCaptureApplicationVisibilitySettings& applicationVisibilitySettings,
        const InstalledApplications& installed, Clock& clock);

    // Waits for at least one second. Throws ScreenSnapshotProviderError when no image came in time,
    // or GeminiScreenShareStreamerError.
    Task<QByteArray> captureJPEGFrame(double timeoutSeconds, std::stop_token stop) const;

private:
    const ScreenCaptureApplicationVisibilitySettings& m_applicationVisibilitySettings;
    const InstalledApplications& m_installed;
    Clock& m_clock;
};
