#include "platform/KeyboardFocus.h"

#include "Xcb.h"

static xcb_window_t topmostWindowToWorkIn(xcb_connection_t* connection)
{
    const xcb_atom_t state = atomNamed(connection, "WM_STATE");
    const xcb_atom_t type = atomNamed(connection, "_NET_WM_WINDOW_TYPE");
    const xcb_atom_t taskBar = atomNamed(connection, "_NET_WM_WINDOW_TYPE_DOCK");
    const auto stack = clientWindows(connection, "_NET_CLIENT_LIST_STACKING");
    const auto found = std::find_if(stack.rbegin(), stack.rend(), [&](xcb_window_t window) {
        return isMapped(connection, window)
            && managedStateOf(connection, window, state) == ManagedState::Shown
            && idProperty(connection, window, type) != taskBar;
    });
    return found == stack.rend() ? xcb_window_t(XCB_WINDOW_NONE) : *found;
}

// Some programs, such as Wine's, give the keyboard to a window of their own once they are told to.
static void tellWhoTakesFocusItself(
    xcb_connection_t* connection, xcb_window_t window, std::uint32_t time)
{
    constexpr uint32_t hasInput = 1;
    const auto hints = idsProperty(connection, window, XCB_ATOM_WM_HINTS);
    if (hints.size() < 2 || !(hints[0] & hasInput) || hints[1]) return;
    const auto protocols = idsProperty(connection, window, atomNamed(connection, "WM_PROTOCOLS"));
    const xcb_atom_t takeFocus = atomNamed(connection, "WM_TAKE_FOCUS");
    if (std::ranges::count(protocols, takeFocus))
        tellWindow(connection, window, "WM_PROTOCOLS", {takeFocus, time});
}

std::uint32_t focusedWindow()
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return 0;
    const XcbReply<xcb_get_input_focus_reply_t> reply(
        xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
    return reply ? reply->focus : 0;
}

void focusWindow(std::uint32_t window, std::uint32_t time)
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    const auto focus = [&](xcb_window_t target) {
        return !XcbReply<xcb_generic_error_t>(xcb_request_check(connection,
            xcb_set_input_focus_checked(connection, XCB_INPUT_FOCUS_POINTER_ROOT, target, time)));
    };
    if (window && focus(window)) {
        if (focusedWindow() == window) tellWhoTakesFocusItself(connection, window, time);
        return;
    }
    const xcb_window_t topmost = topmostWindowToWorkIn(connection);
    if (!topmost) return void(focus(XCB_INPUT_FOCUS_POINTER_ROOT));
    constexpr uint32_t fromUser = 2; // window managers may refuse an application's own wish
    focus(topmost);
    askWindowManager(connection, topmost, "_NET_ACTIVE_WINDOW", {fromUser, time});
}

void tellOfPointer()
{
    xcb_connection_t* connection = displayConnection();
    if (!connection || windowManagerName(connection) != "Xfwm4") return;
    xcb_enter_notify_event_t event{};
    event.response_type = XCB_ENTER_NOTIFY;
    event.root = event.event = rootWindow(connection);
    event.mode = XCB_NOTIFY_MODE_GRAB; // so that it doesn't take the pointer to be at an edge
    xcb_send_event(connection, false, event.root, XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
        reinterpret_cast<const char*>(&event));
    xcb_flush(connection);
}

bool canBeFocused(std::uint32_t window)
{
    return displayConnection() && isMapped(displayConnection(), window);
}

FocusLoss focusLossIn(const void* event, std::uint32_t window)
{
    const auto& change = *static_cast<const xcb_focus_out_event_t*>(event);
    if (change.response_type != XCB_FOCUS_OUT || change.event != window) return FocusLoss::None;
    return change.mode == XCB_NOTIFY_MODE_GRAB ? FocusLoss::ToShortcut : FocusLoss::ToWindow;
}
