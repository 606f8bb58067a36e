#pragma once

#include "UserDefaultsKeyCatalog.h"
#include "base/Settings.h"
#include "platform/Permissions.h"

// The permissions that other desktops ask the user for. X11 has no prompts and no page of settings
// for them, so a request changes nothing here beyond remembering what is granted.
class WindowPositionManager {
public:
    WindowPositionManager(Settings& settings, const Permissions& permissions)
        : m_settings(settings)
        , m_permissions(permissions)
    {
    }

    // Also true when it was granted at an earlier time.
    bool hasScreenRecordingPermission()
    {
        const QString& key =
            UserDefaultsKeyCatalog::hasPreviouslyConfirmedScreenRecordingPermission;
        if (!m_settings.flag(key) && m_permissions.canReadScreen()) m_settings.set(key, true);
        return m_settings.flag(key);
    }
    void requestScreenRecordingPermission() { hasScreenRecordingPermission(); }

    bool hasAccessibilityPermission() const { return m_permissions.canWatchKeys(); }
    void requestAccessibilityPermission() { }

private:
    Settings& m_settings;
    const Permissions& m_permissions;
};
