#include "platform/Pointer.h"

#include "Xcb.h"

static XcbReply<xcb_query_pointer_reply_t> queryPointer()
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return nullptr;
    return XcbReply<xcb_query_pointer_reply_t>(xcb_query_pointer_reply(
        connection, xcb_query_pointer(connection, rootWindow(connection)), nullptr));
}

bool isPointerButtonHeld()
{
    const auto pointer = queryPointer();
    constexpr int buttons = XCB_BUTTON_MASK_1 | XCB_BUTTON_MASK_2 | XCB_BUTTON_MASK_3;
    return pointer && (pointer->mask & buttons);
}

bool isPointerOver(std::uint32_t window)
{
    const auto pointer = queryPointer();
    return pointer && pointer->child == topLevelOf(displayConnection(), window);
}
