#pragma once

#include "ScreenCapture.h"

// Shares the display under the pointer with the live model: at most one JPEG image a second, in
// which only those applications appear that the user allows. Lives on the main thread.
class GeminiScreenShareStreamer {
public:
    GeminiScreenShareStreamer(GeminiLiveScreenQualityConfiguration qualityConfiguration,
        const ScreenCaptureApplicationVisibilitySettings& applicationVisibilitySettings,
        const InstalledApplications& installed);

    // Returns once the capture runs. Throws GeminiScreenShareStreamerError, or Cancelled when
    // stop() came first. An unchanged screen gives no new frame.
    Task<> start(ScreenCapture::FrameListener onJPEGFrame, std::stop_token stop);
    // Forgets both callbacks.
    void stop();
    // Asks for a frame of the screen even if it stands still.
    void requestFrame();

    // Called when a running capture ended by itself. Stop it before a new start.
    std::function<void(const GeminiScreenShareStreamerError&)> onStoppedWithError;

    // Absent while nothing is captured.
    std::optional<SharedScreen> selectedScreen() const;
    std::optional<QSize> selectedCapturePixelSize() const;

private:
    const GeminiLiveScreenQualityConfiguration m_qualityConfiguration;
    const ScreenCaptureApplicationVisibilitySettings& m_applicationVisibilitySettings;
    const InstalledApplications& m_installed;
    std::unique_ptr<ScreenCapture> m_capture;
};
