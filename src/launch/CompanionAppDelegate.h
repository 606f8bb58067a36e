#pragma once

#include "CompanionPanels.h"
#include "LaunchRequests.h"
#include "LiveSessionDevices.h"
#include "SoftwareUpdater.h"
#include "UserSigns.h"
#include "live/providers/LiveProviders.h"
#include "platform/ScreenLock.h"
#include "platform/TaskBarPresence.h"
#include "webpanel/WebPanelEngine.h"

// Owns everything that lives as long as the process, and starts and ends it in order.
class CompanionAppDelegate {
public:
    CompanionAppDelegate(const Configuration& configuration, SingleInstance& instance);
    ~CompanionAppDelegate();

    // `request` is what this start was asked for.
    void finishLaunching(const LaunchRequest& request);
    // Ends the session, stores what is not stored yet, and then leaves the main loop.
    void quit();
    // Whether the program is to start again once it has ended.
    bool isReopening() const { return m_isReopening; }

private:
    CompanionSurroundings companionServices();
    CompanionPanelServices panelServices();
    void registerAsLoginItem() const;

    const Configuration& m_configuration;
    SingleInstance& m_instance;
    Settings m_settings;
    SystemClock m_clock;
    Notifications m_notifications;
    DockIconVisibilityManager m_dockIcon;
    TaskBarPresence m_taskBar;
    Observation m_dockIconChanges;
    HttpClient m_http;
    QuillfernClientContext m_clientContext;
    const Backend m_backend;
    QuillfernAnalytics m_analytics;
    SoftwareUpdater m_updater;
    BetaAccessManager m_account;
    LiveSessionDevices m_devices;
    LiveProviders m_providers;
    QuillfernAppearanceSettings m_appearance;
    const QuillfernPalette m_palette;
    WebPanelEngine m_pages;
    ScreenLock m_screenLock{m_clock};
    CompanionManager m_companion;
    Observation m_lockChanges;
    Observation m_voiceChanges;
    const UserSigns m_signs{[this] {
        m_screenLock.noteUse();
        m_companion.storage().refresh();
    }};
    CompanionPanels m_panels;
    bool m_isReopening = false;
    LaunchRequests m_requests;
    QObject m_context; // of connections to the application object
    TaskSlot m_ending;
};
