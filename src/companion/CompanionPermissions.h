#pragma once

#include "EventTracker.h"
#include "app/WindowPositionManager.h"
#include "live/inputs/keys/GeminiLiveShortcutMonitor.h"

struct CompanionPermissionStatus {
    bool hasScreenRecording = false;
    bool hasScreenContent = false;
    bool hasMicrophone = false;
    bool hasAccessibility = false;

    bool operator==(const CompanionPermissionStatus&) const = default;
};

// Follows what the desktop lets the program do, for it tells nobody of a change. Whether the
// screen's content can be read shows only when a picture is taken.
class CompanionPermissions {
public:
    // A JPEG image of the screen, taken within so many seconds.
    using TakePicture = std::function<Task<QByteArray>(double seconds, std::stop_token)>;
    struct Services {
        CompanionState& state;
        const Permissions& desktop;
        GeminiLiveShortcutMonitor& shortcuts; // run while the keys can be watched
        TakePicture takePicture;
        QuillfernAnalytics& analytics;
        EventTracker& events;
        Settings& settings;
        Clock& clock;
    };
    explicit CompanionPermissions(Services services)
        : m_services(std::move(services))
        , m_windows(m_services.settings, m_services.desktop)
    {
    }

    // Looks every 1.5 seconds from now on.
    void start();
    void stop() { m_refreshing.cancel(); }

    void refreshPermissions();
    // Takes a picture, and remembers for good that it worked.
    void requestScreenContentPermission();

    CompanionPermissionStatus permissionStatus() const;
    bool hasAllPermissions() const;
    // A session does without the global keys.
    bool hasRequiredLivePermissions() const;
    QString description() const; // for the log

private:
    static void update(PublishedBy<CompanionPermissions, bool>& flag, bool value);
    Task<> runScreenContentPermissionProbe(std::stop_token stop);
    void reportGrant(const char* permission);

    const Services m_services;
    WindowPositionManager m_windows;
    bool m_hasCompletedInitialRefresh = false;
    TaskSlot m_refreshing;
    TaskSlot m_probe;
};
