#include "platform/KeyboardFocus.h"
#include "platform/linux/Xcb.h"
#include "support/WaitUntil.h"

#include <gtest/gtest.h>

// As Wine's programs are: their window has the keyboard, but takes no key until it has been told.
TEST(KeyboardFocus, TellsAWindowThatTakesItItself)
{
    const XcbConnection program = openXcbConnection();
    xcb_connection_t* const x = program.get();
    const xcb_atom_t protocols = atomNamed(x, "WM_PROTOCOLS");
    const xcb_atom_t takeFocus = atomNamed(x, "WM_TAKE_FOCUS");
    const auto isToldBy = [&](uint32_t saysSo, uint32_t takesKeys, xcb_atom_t protocol) {
        const xcb_window_t window = xcb_generate_id(x);
        const uint32_t isUnmanaged = true; // the window manager would tell it, too
        xcb_create_window(x, XCB_COPY_FROM_PARENT, window, rootWindow(x), 0, 0, 100, 100, 0,
            XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_OVERRIDE_REDIRECT,
            &isUnmanaged);
        const uint32_t hints[9] = {saysSo, takesKeys};
        xcb_change_property(
            x, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_HINTS, XCB_ATOM_WM_HINTS, 32, 9, hints);
        xcb_change_property(
            x, XCB_PROP_MODE_REPLACE, window, protocols, XCB_ATOM_ATOM, 32, 1, &protocol);
        xcb_map_window(x, window);
        EXPECT_TRUE(waitUntil([&] { return isMapped(x, window); }));
        focusWindow(window);
        EXPECT_EQ(focusedWindow(), window);
        atomNamed(x, "WM_STATE"); // what was sent before has come with the answer
        bool isTold = false;
        while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
            const auto& message = reinterpret_cast<const xcb_client_message_event_t&>(*event);
            isTold |= (event->response_type & 0x7f) == XCB_CLIENT_MESSAGE
                && message.type == protocols && message.data.data32[0] == takeFocus;
        }
        return isTold;
    };
    EXPECT_TRUE(isToldBy(1, 0, takeFocus));
    EXPECT_FALSE(isToldBy(1, 1, takeFocus));
    EXPECT_FALSE(isToldBy(0, 0, takeFocus));
    EXPECT_FALSE(isToldBy(1, 0, atomNamed(x, "WM_DELETE_WINDOW")));
}
