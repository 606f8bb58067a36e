#pragma once

#include "ScreenCapture.h"

// Shares a display with the live model: at most one JPEG image a second, in
// which only those applications appear that the user allows.
class GeminiScreenShareStreamer : public LiveScreen {
public:
    GeminiScreenShareStreamer(GeminiLiveScreenQualityConfiguration qualityConfiguration,
        const ScreenCaptureApplicationVisibilitySettings& applicationVisibilitySettings,
        const InstalledApplications& installed);

    void preferScreen(std::optional<quint32> number) override { m_preferredScreen = number; }
    // Throws GeminiScreenShareStreamerError.
    Task<> start(Listener& listener, std::stop_token stop) override;
    void stop() override { m_capture.reset(); }
    void requestFrame() override;
    std::optional<SharedScreen> selectedScreen() const override;
    std::optional<QSize> selectedCapturePixelSize() const override;

private:
    const GeminiLiveScreenQualityConfiguration m_qualityConfiguration;
    const ScreenCaptureApplicationVisibilitySettings& m_applicationVisibilitySettings;
    const InstalledApplications& m_installed;
    std::optional<quint32> m_preferredScreen;
    std::unique_ptr<ScreenCapture> m_capture;
};
