#pragma once

#include "ApplicationIdentity.h"
#include "DisplayWatch.h"
#include "base/Published.h"

// The applications that have a window the window manager manages, this program excepted.
class RunningApplications {
public:
    explicit RunningApplications(const InstalledApplications& installed);

    // Set when an application starts or ends. Empty without a display.
    PublishedBy<RunningApplications, std::vector<ApplicationIdentity>> applications;

private:
    void readEvents(xcb_connection_t* connection);
    std::vector<ApplicationIdentity> currentApplications(xcb_connection_t* connection) const;

    const InstalledApplications& m_installed;
    const DisplayWatch m_watch;
};
