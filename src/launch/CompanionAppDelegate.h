#pragma once

#include "LaunchRequests.h"
#include "SoftwareUpdater.h"
#include "analytics/QuillfernAnalytics.h"
#include "app/DockIconVisibilityManager.h"
#include "platform/TaskBarPresence.h"

// Owns everything that lives as long as the process, and starts and ends it in order.
class CompanionAppDelegate {
public:
    CompanionAppDelegate(const Configuration& configuration, SingleInstance& instance);
    ~CompanionAppDelegate();

    // `request` is what this start was asked for.
    void finishLaunching(const LaunchRequest& request);

private:
    void registerAsLoginItem() const;

    const Configuration& m_configuration;
    SingleInstance& m_instance;
    Settings m_settings;
    DockIconVisibilityManager m_dockIcon;
    TaskBarPresence m_taskBar;
    Observation m_dockIconChanges;
    HttpClient m_http;
    QuillfernClientContext m_clientContext;
    QuillfernAnalytics m_analytics;
    SoftwareUpdater m_updater;
    LaunchRequests m_requests;
};
