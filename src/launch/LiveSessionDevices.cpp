#include "LiveSessionDevices.h"

LiveSessionDevices::LiveSessionDevices(
    Settings& settings, Notifications& notifications, Clock& clock)
    : m_running(m_installed)
    , m_visibility(settings, notifications, m_installed, m_running.applications)
    , m_frontApplication(m_visibility, m_installed, m_permissions)
    , m_sounds(settings)
    , m_microphone(m_engine)
    , m_playback(m_engine)
    , m_screen(GeminiLiveScreenQualityConfiguration::fromEnvironment(), m_visibility, m_installed)
    , m_snapshots(m_visibility, m_installed, clock)
{
}

LiveSessionInputs LiveSessionDevices::inputs()
{
    return {.microphone = m_microphone,
        .playback = m_playback,
        .screen = m_screen,
        .sounds = m_sounds,
        .currentApplicationContextText =
            [this](const auto& screen) {
                return m_frontApplication.currentApplicationContextText(screen);
            },
        .screenVisibilityNote = [this] { return m_visibility.screenVisibilityNote(); },
        .preferredLanguages = [] { return QLocale().uiLanguages(); }};
}
