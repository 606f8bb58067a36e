#include "platform/WindowHints.h"

#include "platform/linux/Xcb.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWindow>

void showOnAllDesktops(const QWindow& window)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    constexpr uint32_t allDesktops = 0xFFFFFFFF;
    constexpr uint32_t fromApplication = 1;
    askWindowManager(connection, xcb_window_t(window.winId()), "_NET_WM_DESKTOP",
        {allDesktops, fromApplication});
}

void correctPosition(QWindow& window)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    const auto request = xcb_translate_coordinates(
        connection, xcb_window_t(window.winId()), rootWindow(connection), 0, 0);
    const XcbReply<xcb_translate_coordinates_reply_t> reply(
        xcb_translate_coordinates_reply(connection, request, nullptr));
    if (!reply) return;
    const QPoint origin = window.screen()->geometry().topLeft();
    const QPoint position =
        (QPoint(reply->dst_x, reply->dst_y) - origin) / window.devicePixelRatio() + origin;
    if (position != window.position()) window.setPosition(position);
}
