#include "platform/WindowInUse.h"

#include "Xcb.h"

#include <span>
#include <unistd.h>

static void watchProperties(xcb_connection_t* connection, xcb_window_t window, uint32_t events)
{
    xcb_change_window_attributes(connection, window, XCB_CW_EVENT_MASK, &events);
}

static bool isFullScreen(xcb_connection_t* connection, xcb_window_t window)
{
    const QByteArray states =
        windowProperty(connection, window, atomNamed(connection, "_NET_WM_STATE"));
    const auto* const first = reinterpret_cast<const xcb_atom_t*>(states.constData());
    const std::span all(first, size_t(states.size()) / sizeof(xcb_atom_t));
    return std::ranges::count(all, atomNamed(connection, "_NET_WM_STATE_FULLSCREEN")) > 0;
}

WindowInUse::WindowInUse() : m_connection(openXcbConnection())
{
    xcb_connection_t* const connection = m_connection.get();
    if (!displayConnection() || xcb_connection_has_error(connection)) return;
    watchProperties(connection, rootWindow(connection), XCB_EVENT_MASK_PROPERTY_CHANGE);
    m_notifier = std::make_unique<QSocketNotifier>(
        xcb_get_file_descriptor(connection), QSocketNotifier::Read);
    QObject::connect(
        m_notifier.get(), &QSocketNotifier::activated, m_notifier.get(), [this] { readEvents(); });
    readEvents();
}

WindowInUse::~WindowInUse() = default;

void WindowInUse::readEvents()
{
    xcb_connection_t* const connection = m_connection.get();
    const xcb_atom_t property = atomNamed(connection, "_NET_ACTIVE_WINDOW");
    // Asking for windows may take further events off the socket, so look until none is left.
    for (bool hasNews = true; hasNews;) {
        follow(idProperty(connection, rootWindow(connection), property));
        hasNews = false;
        while (XcbReply<xcb_generic_event_t>{xcb_poll_for_event(connection)}) hasNews = true;
    }
    if (xcb_connection_has_error(connection)) m_notifier->setEnabled(false);
}

void WindowInUse::follow(std::uint32_t window)
{
    xcb_connection_t* const connection = m_connection.get();
    const bool isOwn = window && processOfWindow(connection, window) == getpid();
    if (!isOwn && window != m_other) {
        if (m_other) watchProperties(connection, m_other, XCB_EVENT_MASK_NO_EVENT);
        if (window) watchProperties(connection, window, XCB_EVENT_MASK_PROPERTY_CHANGE);
        m_other = window;
    }
    const std::uint32_t covering = m_other && isFullScreen(connection, m_other) ? m_other : 0;
    if (covering != fullScreen()) fullScreen.set(covering);
    if (window != active()) active.set(window);
}
