#pragma once

#include "SharedScreen.h"
#include "VisibleWindows.h"
#include "platform/Permissions.h"

#include <QSocketNotifier>

// Describes to the live model which application the user works in, by what the desktop says of it.
class CurrentApplicationContextProvider {
public:
    CurrentApplicationContextProvider(
        const ScreenCaptureApplicationVisibilitySettings& applicationVisibilitySettings,
        const InstalledApplications& installed, const Permissions& permissions);

    // Absent when no application is in front. One that the user hides is not described.
    std::optional<QString> currentApplicationContextText(
        const std::optional<SharedScreen>& sharedScreen);

private:
    struct WindowContext {
        QStringList lines;
        QString title; // empty when unknown
        QString confidence = "medium";
    };
    void noteFrontWindow();
    QString foregroundApplicationName(const ApplicationIdentity& application) const;
    WindowContext focusedWindowContextLines(const std::optional<SharedScreen>& sharedScreen) const;
    std::optional<QString> focusedWindowTitle() const;

    const ScreenCaptureApplicationVisibilitySettings& m_applicationVisibilitySettings;
    const InstalledApplications& m_installed;
    const Permissions& m_permissions;
    XcbConnection m_connection;
    // Of another application: a click on a panel of this program doesn't change what the user
    // works in.
    xcb_window_t m_frontWindow = 0;
    std::unique_ptr<QSocketNotifier> m_notifier;
};
