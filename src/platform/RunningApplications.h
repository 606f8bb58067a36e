#pragma once

#include "ApplicationIdentity.h"
#include "base/Published.h"

#include <QSocketNotifier>

// The applications that have a window the window manager manages, this program excepted.
class RunningApplications {
public:
    explicit RunningApplications(const InstalledApplications& installed);
    ~RunningApplications();

    // Set when an application starts or ends. Empty without a display.
    PublishedBy<RunningApplications, std::vector<ApplicationIdentity>> applications;

private:
    void readEvents();
    std::vector<ApplicationIdentity> currentApplications() const;

    const InstalledApplications& m_installed;
    const std::shared_ptr<xcb_connection_t> m_connection;
    std::unique_ptr<QSocketNotifier> m_notifier;
};
