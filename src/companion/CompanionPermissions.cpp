#include "CompanionPermissions.h"

#include "base/Failure.h"

#include <QBuffer>
#include <QImageReader>

using namespace std::chrono_literals;

static const char* textOf(bool value) { return value ? "true" : "false"; }

// Observers are spared what hasn't changed.
void CompanionPermissions::update(PublishedBy<CompanionPermissions, bool>& flag, bool value)
{
    if (flag() != value) flag.set(value);
}

void CompanionPermissions::start()
{
    m_refreshing.start([this](std::stop_token stop) -> Task<> {
        for (;;) {
            co_await m_services.clock.sleep(1500ms, stop);
            refreshPermissions();
        }
    });
}

void CompanionPermissions::refreshPermissions()
{
    CompanionState& state = m_services.state;
    const CompanionPermissionStatus before = permissionStatus();
    const bool hadAll = hasAllPermissions();

    update(state.hasAccessibilityPermission, m_windows.hasAccessibilityPermission());
    if (state.hasAccessibilityPermission())
        m_services.shortcuts.start();
    else
        m_services.shortcuts.stop();
    update(state.hasScreenRecordingPermission, m_windows.hasScreenRecordingPermission());
    // Nobody is asked for the microphone here; a device that is missing fails the session's start.
    update(state.hasMicrophonePermission, true);
    if (permissionStatus() != before) qInfo("🔑 Permissions — %s", qPrintable(description()));

    const CompanionPermissionStatus now = permissionStatus();
    if (m_hasCompletedInitialRefresh) {
        if (now.hasAccessibility && !before.hasAccessibility) reportGrant("accessibility");
        if (now.hasScreenRecording && !before.hasScreenRecording) reportGrant("screen_recording");
        if (now.hasMicrophone && !before.hasMicrophone) reportGrant("microphone");
    }
    if (!state.hasScreenContentPermission())
        update(state.hasScreenContentPermission,
            m_services.settings.flag(UserDefaultsKeyCatalog::hasScreenContentPermission));
    if (m_hasCompletedInitialRefresh && !hadAll && hasAllPermissions())
        m_services.analytics.capture("all_permissions_granted");
    m_hasCompletedInitialRefresh = true;
}

void CompanionPermissions::requestScreenContentPermission()
{
    if (m_services.state.isRequestingScreenContent()) return;
    m_services.state.isRequestingScreenContent.set(true);
    m_probe.start([this](std::stop_token stop) { return runScreenContentPermissionProbe(stop); });
}

Task<> CompanionPermissions::runScreenContentPermissionProbe(std::stop_token stop)
{
    bool didCapture = false;
    try {
        QByteArray jpeg = co_await m_services.takePicture(6, stop);
        QBuffer buffer(&jpeg);
        const QSize size = QImageReader(&buffer, "jpeg").size();
        didCapture = size.width() >= 1 && size.height() >= 1;
        qInfo("🔑 Screen content capture result — width: %d, height: %d, didCapture: %s",
            std::max(0, size.width()), std::max(0, size.height()), textOf(didCapture));
    } catch (const std::exception& error) {
        qWarning("⚠️ Screen content permission request failed: %s", qPrintable(failureText(error)));
    }
    m_services.state.isRequestingScreenContent.set(false);
    if (!didCapture) co_return;
    m_services.state.hasScreenContentPermission.set(true);
    m_services.settings.set(UserDefaultsKeyCatalog::hasScreenContentPermission, true);
    reportGrant("screen_content");
}

void CompanionPermissions::reportGrant(const char* permission)
{
    const Json properties{{"permission", permission}};
    m_services.analytics.capture("permission_granted", properties);
    m_services.events.trackEvent("permission_granted", properties);
}

CompanionPermissionStatus CompanionPermissions::permissionStatus() const
{
    const CompanionState& state = m_services.state;
    return {.hasScreenRecording = state.hasScreenRecordingPermission(),
        .hasScreenContent = state.hasScreenContentPermission(),
        .hasMicrophone = state.hasMicrophonePermission(),
        .hasAccessibility = state.hasAccessibilityPermission()};
}

bool CompanionPermissions::hasAllPermissions() const
{
    return hasRequiredLivePermissions() && m_services.state.hasAccessibilityPermission();
}

bool CompanionPermissions::hasRequiredLivePermissions() const
{
    const CompanionPermissionStatus status = permissionStatus();
    return status.hasScreenRecording && status.hasMicrophone && status.hasScreenContent;
}

QString CompanionPermissions::description() const
{
    const CompanionPermissionStatus status = permissionStatus();
    return QString("accessibility: %1, screen: %2, mic: %3, screenContent: %4")
        .arg(textOf(status.hasAccessibility), textOf(status.hasScreenRecording),
            textOf(status.hasMicrophone), textOf(status.hasScreenContent));
}
