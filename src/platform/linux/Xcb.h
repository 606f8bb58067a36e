#pragma once

#include <QByteArray>
#include <QRect>

#include <cstdlib>
#include <memory>
#include <optional>
#include <vector>
#include <xcb/xcb.h>

struct XcbFree {
    void operator()(void* reply) const { free(reply); }
    void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
};
// Null when the server refused, for instance because the window has gone.
template <typename Reply>
using XcbReply = std::unique_ptr<Reply, XcbFree>;

// Test it with xcb_connection_has_error; it is never null.
using XcbConnection = std::unique_ptr<xcb_connection_t, XcbFree>;
inline XcbConnection openXcbConnection() { return XcbConnection(xcb_connect(nullptr, nullptr)); }

inline xcb_window_t rootWindow(xcb_connection_t* connection)
{
    return xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
}

// The application object's own connection, or null when it has no X11 display.
xcb_connection_t* displayConnection();

xcb_atom_t atomNamed(xcb_connection_t* connection, const char* name);

// A property's bytes, of whatever type; empty when it isn't there.
QByteArray windowProperty(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property);
// That of each window. All are asked before the first answers.
std::vector<QByteArray> windowProperties(
    xcb_connection_t* connection, const std::vector<xcb_window_t>& windows, xcb_atom_t property);

// A property that is a number or names another object of the server; 0 when it isn't there.
uint32_t idProperty(xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property);
// One that is a list of such; also read from its bytes.
std::vector<uint32_t> idsIn(const QByteArray& property);
std::vector<uint32_t> idsProperty(
    xcb_connection_t* connection, xcb_window_t window, xcb_atom_t property);

// 0 when nobody has it.
xcb_window_t selectionOwner(xcb_connection_t* connection, const char* selection);

// Whether a compositor draws the desktop.
bool isDesktopComposed(xcb_connection_t* connection);

// Takes the events that have come, and tells whether there were any.
bool dropEvents(xcb_connection_t* connection);

// In pixels of the root window; none for a window that has gone.
std::optional<QRect> frameOf(xcb_connection_t* connection, xcb_window_t window);

// False for a window that has gone.
bool isMapped(xcb_connection_t* connection, xcb_window_t window);

// What a window manager says of a window: nothing, unless it is an application's that it manages.
// Some keep a window mapped that is minimized or on another workspace, below the wallpaper.
enum class ManagedState { None, Shown, PutAway };
ManagedState managedStateOf(
    xcb_connection_t* connection, xcb_window_t window, xcb_atom_t stateProperty);

// From bottom to top, those that aren't on the screen too.
std::vector<xcb_window_t> childrenOf(xcb_connection_t* connection, xcb_window_t window);
std::vector<xcb_window_t> topLevelWindows(xcb_connection_t* connection);
// The one of them that is or holds the window; 0 for a window that has gone.
xcb_window_t topLevelOf(xcb_connection_t* connection, xcb_window_t window);

// The window by which the window manager makes itself known; 0 without one.
xcb_window_t windowManagerWindow(xcb_connection_t* connection);
// As it calls itself there, such as "GNOME Shell", "Xfwm4" or "Openbox"
QByteArray windowManagerName(xcb_connection_t* connection);

// The windows that the window manager manages.
std::vector<xcb_window_t> clientWindows(
    xcb_connection_t* connection, const char* list = "_NET_CLIENT_LIST");

// LXDE's question whether to log out: some buttons in the middle of a darkened picture of the whole
// screen.
bool isLogoutQuestion(xcb_connection_t* connection, xcb_window_t window);

// 0 when the window doesn't tell.
qint64 processOfWindow(xcb_connection_t* connection, xcb_window_t window);

// Sends a message to the program whose window it is.
void tellWindow(xcb_connection_t* connection, xcb_window_t window, const char* type,
    std::initializer_list<uint32_t> values);
// Sends a request about a window that the window manager manages already.
void askWindowManager(xcb_connection_t* connection, xcb_window_t window, const char* request,
    std::initializer_list<uint32_t> values);

// Asks for events of the root window. `events` is a mask of the core protocol's.
void selectRootEvents(xcb_connection_t* connection, uint32_t events);

// Asks for raw events of keys or buttons, which come whichever window they are meant for. `events`
// is a mask of XInput's.
void selectRawInput(xcb_connection_t* connection, uint32_t events);
