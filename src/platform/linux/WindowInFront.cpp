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
    QRect pixels(frame->x, frame->y, frame->width, frame->height);
    if (isLogoutQuestion(connection, window)) // its buttons are in the middle
        pixels.adjust(pixels.width() / 3, 0, -pixels.width() / 3, 0);
    const QScreen& screen = screenWith(pixels.center(), *QGuiApplication::primaryScreen());
    return {pointOf(pixels.topLeft(), screen), pointOf(pixels.bottomRight(), screen)};
}

// A launcher need not ask to be above, as Xfce's. But hardly a window that one works in is so low.
static bool isInFront(xcb_connection_t* connection, xcb_window_t window)
{
    return isMapped(connection, window)
        && processOfWindow(connection, window) != QCoreApplication::applicationPid()
        && (std::ranges::count(
                idsProperty(connection, window, atomNamed(connection, "_NET_WM_STATE")),
                atomNamed(connection, "_NET_WM_STATE_ABOVE"))
            || areaOf(connection, window).height() < 200 || isLogoutQuestion(connection, window));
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
    const QRect now = isInFront(connection, m_active) ? areaOf(connection, m_active) : QRect();
    if (now != area()) area.set(now);
}
