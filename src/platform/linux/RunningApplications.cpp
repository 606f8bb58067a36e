#include "platform/RunningApplications.h"

#include "Xcb.h"

#include <unistd.h>

RunningApplications::RunningApplications(const InstalledApplications& installed)
    : m_installed(installed)
    , m_connection(openXcbConnection())
{
    xcb_connection_t* const connection = m_connection.get();
    if (xcb_connection_has_error(connection)) return;
    const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(connection, rootWindow(connection), XCB_CW_EVENT_MASK, &events);
    m_notifier = std::make_unique<QSocketNotifier>(
        xcb_get_file_descriptor(connection), QSocketNotifier::Read);
    QObject::connect(
        m_notifier.get(), &QSocketNotifier::activated, m_notifier.get(), [this] { readEvents(); });
    applications.set(currentApplications());
    readEvents();
}

RunningApplications::~RunningApplications() = default;

void RunningApplications::readEvents()
{
    xcb_connection_t* const connection = m_connection.get();
    const xcb_atom_t clientList = atomNamed(connection, "_NET_CLIENT_LIST");
    // Asking for the windows may take further events off the socket, so look until none is left.
    while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
        if ((event->response_type & 0x7f) != XCB_PROPERTY_NOTIFY) continue;
        const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(*event);
        if (change.atom != clientList) continue;
        if (auto current = currentApplications(); current != applications())
            applications.set(std::move(current));
    }
    if (xcb_connection_has_error(connection)) m_notifier->setEnabled(false);
}

std::vector<ApplicationIdentity> RunningApplications::currentApplications() const
{
    std::vector<ApplicationIdentity> found;
    for (const xcb_window_t window : clientWindows(m_connection.get())) {
        if (processOfWindow(m_connection.get(), window) == getpid()) continue;
        const ApplicationIdentity application =
            m_installed.ownerOfWindow(m_connection.get(), window);
        if (std::ranges::find(found, application) == found.end()) found.push_back(application);
    }
    return found;
}
