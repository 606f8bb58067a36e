#include "platform/WindowInFront.h"

#include "Xcb.h"
#include "platform/UnmanagedWindows.h"
#include "platform/WindowHints.h"

#include <QGuiApplication>

static QRect areaOf(xcb_connection_t* connection, xcb_window_t window)
{
    const XcbReply<xcb_get_geometry_reply_t> frame(xcb_get_geometry_reply(
        connection, xcb_get_geometry(connection, topLevelOf(connection, window)), nullptr));
    if (!frame) return {};
    const QRect pixels(frame->x, frame->y, frame->width, frame->height);
    const QScreen& screen = screenWith(pixels.center(), *QGuiApplication::primaryScreen());
    return {pointOf(pixels.topLeft(), screen), pointOf(pixels.bottomRight(), screen)};
}

// What the bar must not cover of the window; empty where it is one to work in.
static QRect areaInFront(xcb_connection_t* connection, xcb_window_t window)
{
    const xcb_atom_t state = atomNamed(connection, "WM_STATE");
    if (!isMapped(connection, window)
        || managedStateOf(connection, window, state) == ManagedState::PutAway
        || processOfWindow(connection, window) == QCoreApplication::applicationPid())
        return {};
    const QRect area = areaOf(connection, window);
    if (isLogoutQuestion(connection, window)) // its buttons are in the middle
        return area.adjusted(area.width() / 3, 0, -area.width() / 3, 0);
    // A launcher need not ask to be above, as Xfce's. But hardly a window to work in is so low.
    const bool isAbove =
        std::ranges::count(idsProperty(connection, window, atomNamed(connection, "_NET_WM_STATE")),
            atomNamed(connection, "_NET_WM_STATE_ABOVE"));
    return isAbove || area.height() < 200 ? area : QRect();
}

WindowInFront::WindowInFront()
    : m_watch(
          [](auto connection) {
              selectRootEvents(
                  connection, XCB_EVENT_MASK_PROPERTY_CHANGE | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY);
          },
          [this](auto connection) {
              while (dropEvents(connection)) look(connection);
          })
{
}

void WindowInFront::look(xcb_connection_t* connection)
{
    const xcb_window_t active =
        idProperty(connection, rootWindow(connection), atomNamed(connection, "_NET_ACTIVE_WINDOW"));
    // A window stays in front while it has lent the keyboard.
    if (active && !std::ranges::count(UnmanagedWindows::shown(), active)) m_active = active;
    const auto windows = clientWindows(connection);
    const auto states =
        windowProperties(connection, windows, atomNamed(connection, "_NET_WM_STATE"));
    const xcb_atom_t above = atomNamed(connection, "_NET_WM_STATE_ABOVE");
    const xcb_atom_t outOfTaskBar = atomNamed(connection, "_NET_WM_STATE_SKIP_TASKBAR");
    std::vector<QRect> now;
    for (size_t at = 0; at < windows.size(); ++at) {
        const bool isActive = windows[at] == m_active;
        const auto has = idsIn(states[at]);
        // Notifications and panels are in no task bar, and picture-in-picture is higher.
        const bool isStrip =
            std::ranges::count(has, above) && !std::ranges::count(has, outOfTaskBar);
        if (!isActive && !isStrip) continue;
        const QRect area = areaInFront(connection, windows[at]);
        if (!area.isEmpty() && (isActive || area.height() < 100)) now.push_back(area);
    }
    if (now != areas()) areas.set(now);
}
