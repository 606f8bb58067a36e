#include "GeminiScreenShareStreamer.h"

GeminiScreenShareStreamer::GeminiScreenShareStreamer(
    GeminiLiveScreenQualityConfiguration qualityConfiguration,
    const ScreenCaptureApplicationVisibilitySettings& applicationVisibilitySettings,
    const InstalledApplications& installed)
    : m_qualityConfiguration(std::move(qualityConfiguration))
    , m_applicationVisibilitySettings(applicationVisibilitySettings)
    , m_installed(installed)
{
}

Task<> GeminiScreenShareStreamer::start(Listener& listener, std::stop_token stop)
{
    m_capture = std::make_unique<ScreenCapture>(m_qualityConfiguration,
        m_applicationVisibilitySettings, m_installed, m_preferredScreen, listener);
    return m_capture->untilRunning(stop);
}

void GeminiScreenShareStreamer::requestFrame()
{
    if (m_capture) m_capture->requestFrame();
}

std::optional<SharedScreen> GeminiScreenShareStreamer::selectedScreen() const
{
    return m_capture ? m_capture->screen() : std::nullopt;
}

std::optional<QSize> GeminiScreenShareStreamer::selectedCapturePixelSize() const
{
    const auto screen = selectedScreen();
    return screen ? std::optional(m_qualityConfiguration.framePixelSize(screen->frame.size()))
                  : std::nullopt;
}
