#include "platform/RunningApplications.h"

#include "Xcb.h"

#include <unistd.h>

RunningApplications::RunningApplications(const InstalledApplications& installed)
    : m_installed(installed)
    , m_watch(
          [this](auto connection) {
              selectRootEvents(connection, XCB_EVENT_MASK_PROPERTY_CHANGE);
              applications.set(currentApplications(connection));
              readEvents(connection);
          },
          [this](auto connection) { readEvents(connection); })
{
}

void RunningApplications::readEvents(xcb_connection_t* connection)
{
    const xcb_atom_t clientList = atomNamed(connection, "_NET_CLIENT_LIST");
    while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
        if ((event->response_type & 0x7f) != XCB_PROPERTY_NOTIFY) continue;
        const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(*event);
        if (change.atom != clientList) continue;
        if (auto current = currentApplications(connection); current != applications())
            applications.set(std::move(current));
    }
}

std::vector<ApplicationIdentity> RunningApplications::currentApplications(
    xcb_connection_t* connection) const
{
    std::vector<ApplicationIdentity> found;
    for (const xcb_window_t window : clientWindows(connection)) {
        if (processOfWindow(connection, window) == getpid()) continue;
        const ApplicationIdentity application = m_installed.ownerOfWindow(connection, window);
        if (std::ranges::find(found, application) == found.end()) found.push_back(application);
    }
    return found;
}
