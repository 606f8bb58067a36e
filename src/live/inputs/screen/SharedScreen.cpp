#include "SharedScreen.h"

#include "platform/linux/Xcb.h"

#include <QCryptographicHash>
#include <QtEndian>

#include <algorithm>
#include <xcb/randr.h>

namespace {

QString atomName(xcb_connection_t* connection, xcb_atom_t atom)
{
    const XcbReply<xcb_get_atom_name_reply_t> reply(
        xcb_get_atom_name_reply(connection, xcb_get_atom_name(connection, atom), nullptr));
    if (!reply) return {};
    return QString::fromUtf8(
        xcb_get_atom_name_name(reply.get()), xcb_get_atom_name_name_length(reply.get()));
}

quint32 numberFromName(const QString& name)
{
    const auto hash = QCryptographicHash::hash(name.toUtf8(), QCryptographicHash::Sha256);
    return qFromLittleEndian<quint32>(hash.constData());
}

// The window manager tells the free area of the whole desktop only, so it serves for one display.
QRect workArea(xcb_connection_t* connection)
{
    const QByteArray area =
        windowProperty(connection, rootWindow(connection), atomNamed(connection, "_NET_WORKAREA"));
    quint32 values[4] = {};
    if (size_t(area.size()) < sizeof values) return {};
    memcpy(values, area.data(), sizeof values);
    return {int(values[0]), int(values[1]), int(values[2]), int(values[3])};
}

}

std::vector<SharedScreen> connectedScreens(xcb_connection_t* connection)
{
    const XcbReply<xcb_randr_get_monitors_reply_t> reply(xcb_randr_get_monitors_reply(
        connection, xcb_randr_get_monitors(connection, rootWindow(connection), true), nullptr));
    if (!reply) return {};

    std::vector<SharedScreen> screens;
    for (auto monitor = xcb_randr_get_monitors_monitors_iterator(reply.get()); monitor.rem;
        xcb_randr_monitor_info_next(&monitor)) {
        const auto& info = *monitor.data;
        SharedScreen screen{.name = atomName(connection, info.name),
            .frame = QRect(info.x, info.y, info.width, info.height)};
        screen.number =
            info.nOutput ? *xcb_randr_monitor_info_outputs(&info) : numberFromName(screen.name);
        screen.visibleFrame = screen.frame;
        screens.insert(info.primary ? screens.begin() : screens.end(), screen);
    }
    if (screens.size() == 1) {
        const QRect free = workArea(connection) & screens[0].frame;
        if (!free.isEmpty()) screens[0].visibleFrame = free;
    }
    return screens;
}
