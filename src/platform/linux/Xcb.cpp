#include "Xcb.h"

#include <QGuiApplication>
#include <QtEndian>

#include <cstring>
#include <xcb/xinput.h>

xcb_connection_t* displayConnection()
{
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

xcb_atom_t atomNamed(xcb_connection_t* connection, const char* name)
{
    const auto request = xcb_intern_atom(connection, false, uint16_t(strlen(name)), name);
    const XcbReply<xcb_intern_atom_reply_t> reply(
        xcb_intern_atom_reply(connection, request, nullptr));
    return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

QByteArray windowProperty(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property)
{
    return windowProperties(connection, {window}, property).front();
}

std::vector<QByteArray> windowProperties(
    xcb_connection_t* connection, const std::vector<xcb_window_t>& windows, xcb_atom_t property)
{
    constexpr uint32_t maximumLength = 65536; // in units of four bytes
    std::vector<xcb_get_property_cookie_t> requests;
    for (const xcb_window_t window : windows)
        requests.push_back(xcb_get_property(
            connection, false, window, property, XCB_GET_PROPERTY_TYPE_ANY, 0, maximumLength));
    std::vector<QByteArray> values;
    for (const auto& request : requests) {
        QByteArray& value = values.emplace_back();
        const XcbReply<xcb_get_property_reply_t> reply(
            xcb_get_property_reply(connection, request, nullptr));
        if (reply)
            value = {static_cast<const char*>(xcb_get_property_value(reply.get())),
                xcb_get_property_value_length(reply.get())};
    }
    return values;
}

bool dropEvents(xcb_connection_t* connection)
{
    bool hadAny = false;
    while (XcbReply<xcb_generic_event_t>(xcb_poll_for_event(connection))) hadAny = true;
    return hadAny;
}

std::optional<QRect> frameOf(xcb_connection_t* connection, xcb_window_t window)
{
    const XcbReply<xcb_get_geometry_reply_t> geometry(
        xcb_get_geometry_reply(connection, xcb_get_geometry(connection, window), nullptr));
    const XcbReply<xcb_translate_coordinates_reply_t> place(
        xcb_translate_coordinates_reply(connection,
            xcb_translate_coordinates(connection, window, rootWindow(connection), 0, 0), nullptr));
    if (!geometry || !place) return std::nullopt;
    return QRect(place->dst_x, place->dst_y, geometry->width, geometry->height);
}

bool isMapped(xcb_connection_t* connection, xcb_window_t window)
{
    const XcbReply<xcb_get_window_attributes_reply_t> reply(xcb_get_window_attributes_reply(
        connection, xcb_get_window_attributes(connection, window), nullptr));
    return reply && reply->map_state == XCB_MAP_STATE_VIEWABLE;
}

ManagedState managedStateOf(
    xcb_connection_t* connection, xcb_window_t window, xcb_atom_t stateProperty)
{
    constexpr uint32_t iconic = 3;
    const QByteArray state = windowProperty(connection, window, stateProperty);
    if (size_t(state.size()) < sizeof iconic) return ManagedState::None;
    return qFromUnaligned<uint32_t>(state.data()) == iconic ? ManagedState::PutAway
                                                            : ManagedState::Shown;
}

std::vector<xcb_window_t> childrenOf(xcb_connection_t* connection, xcb_window_t window)
{
    const XcbReply<xcb_query_tree_reply_t> reply(
        xcb_query_tree_reply(connection, xcb_query_tree(connection, window), nullptr));
    if (!reply) return {};
    const xcb_window_t* const first = xcb_query_tree_children(reply.get());
    return {first, first + xcb_query_tree_children_length(reply.get())};
}

std::vector<xcb_window_t> topLevelWindows(xcb_connection_t* connection)
{
    return childrenOf(connection, rootWindow(connection));
}

xcb_window_t topLevelOf(xcb_connection_t* connection, xcb_window_t window)
{
    const XcbReply<xcb_query_tree_reply_t> reply(
        xcb_query_tree_reply(connection, xcb_query_tree(connection, window), nullptr));
    if (!reply) return XCB_WINDOW_NONE;
    return reply->parent == reply->root ? window : topLevelOf(connection, reply->parent);
}

xcb_window_t windowManagerWindow(xcb_connection_t* connection)
{
    return idProperty(
        connection, rootWindow(connection), atomNamed(connection, "_NET_SUPPORTING_WM_CHECK"));
}

QByteArray windowManagerName(xcb_connection_t* connection)
{
    return windowProperty(
        connection, windowManagerWindow(connection), atomNamed(connection, "_NET_WM_NAME"));
}

bool isLogoutQuestion(xcb_connection_t* connection, xcb_window_t window)
{
    return windowProperty(connection, window, XCB_ATOM_WM_CLASS).startsWith("lxsession-logout");
}

std::vector<xcb_window_t> clientWindows(xcb_connection_t* connection, const char* list)
{
    return idsProperty(connection, rootWindow(connection), atomNamed(connection, list));
}

std::vector<uint32_t> idsIn(const QByteArray& property)
{
    const auto* const first = reinterpret_cast<const uint32_t*>(property.constData());
    return {first, first + size_t(property.size()) / sizeof(uint32_t)};
}

std::vector<uint32_t> idsProperty(
    xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property)
{
    return idsIn(windowProperty(connection, window, property));
}

uint32_t idProperty(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property)
{
    const QByteArray value = windowProperty(connection, window, property);
    uint32_t id = 0;
    if (size_t(value.size()) >= sizeof id) memcpy(&id, value.data(), sizeof id);
    return id;
}

xcb_window_t selectionOwner(xcb_connection_t* connection, const char* selection)
{
    const XcbReply<xcb_get_selection_owner_reply_t> reply(xcb_get_selection_owner_reply(connection,
        xcb_get_selection_owner(connection, atomNamed(connection, selection)), nullptr));
    return reply ? reply->owner : xcb_window_t(XCB_WINDOW_NONE);
}

bool isDesktopComposed(xcb_connection_t* connection)
{
    return selectionOwner(connection, "_NET_WM_CM_S0") != XCB_WINDOW_NONE;
}

qint64 processOfWindow(xcb_connection_t* connection, xcb_window_t window)
{
    return idProperty(connection, window, atomNamed(connection, "_NET_WM_PID"));
}

static void sendMessage(xcb_connection_t* connection, xcb_window_t receiver, uint32_t events,
    xcb_window_t window, const char* type, std::initializer_list<uint32_t> values)
{
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = window;
    message.type = atomNamed(connection, type);
    std::ranges::copy(values, message.data.data32);
    xcb_send_event(connection, false, receiver, events, reinterpret_cast<const char*>(&message));
    xcb_flush(connection);
}

void tellWindow(xcb_connection_t* connection, xcb_window_t window, const char* type,
    std::initializer_list<uint32_t> values)
{
    sendMessage(connection, window, XCB_EVENT_MASK_NO_EVENT, window, type, values);
}

void askWindowManager(xcb_connection_t* connection, xcb_window_t window, const char* request,
    std::initializer_list<uint32_t> values)
{
    sendMessage(connection, rootWindow(connection),
        XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT, window, request,
        values);
}

void selectRootEvents(xcb_connection_t* connection, uint32_t events)
{
    xcb_change_window_attributes(connection, rootWindow(connection), XCB_CW_EVENT_MASK, &events);
}

void selectRawInput(xcb_connection_t* connection, uint32_t events)
{
    // The events come complete only to those who say that they know this version.
    xcb_discard_reply(connection, xcb_input_xi_query_version(connection, 2, 2).sequence);
    const struct {
        xcb_input_event_mask_t head;
        uint32_t events;
    } mask = {{XCB_INPUT_DEVICE_ALL_MASTER, 1}, events}; // all devices would report each twice
    xcb_input_xi_select_events(connection, rootWindow(connection), 1, &mask.head);
}
