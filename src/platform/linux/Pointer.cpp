#include "platform/Pointer.h"

#include "Xcb.h"

bool isPointerButtonHeld()
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return false;
    const XcbReply<xcb_query_pointer_reply_t> pointer(xcb_query_pointer_reply(
        connection, xcb_query_pointer(connection, rootWindow(connection)), nullptr));
    constexpr int buttons = XCB_BUTTON_MASK_1 | XCB_BUTTON_MASK_2 | XCB_BUTTON_MASK_3;
    return pointer && (pointer->mask & buttons);
}
