#include "platform/ClicksElsewhere.h"

#include "Xcb.h"

#include <xcb/xinput.h>

// A window's id tells which connection has made it. Window managers and trays put windows into
// their own, so look at the innermost one.
static bool isPointerOverOwnWindow(xcb_connection_t* connection)
{
    xcb_window_t window = rootWindow(connection);
    for (xcb_window_t child = window; child != XCB_WINDOW_NONE;) {
        window = child;
        const XcbReply<xcb_query_pointer_reply_t> pointer(
            xcb_query_pointer_reply(connection, xcb_query_pointer(connection, window), nullptr));
        child = pointer ? pointer->child : xcb_window_t(XCB_WINDOW_NONE);
    }
    const xcb_setup_t& own = *xcb_get_setup(displayConnection());
    return (window & ~own.resource_id_mask) == own.resource_id_base;
}

ClicksElsewhere::ClicksElsewhere(std::function<void()> onClick)
    : m_onClick(std::move(onClick))
    , m_watch(
          [](auto connection) {
              selectRawInput(connection,
                  XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS
                      | XCB_INPUT_XI_EVENT_MASK_RAW_TOUCH_BEGIN);
          },
          [this](auto connection) { readEvents(connection); })
{
}

void ClicksElsewhere::readEvents(xcb_connection_t* connection)
{
    bool isElsewhere = false;
    while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
        if ((event->response_type & 0x7f) != XCB_GE_GENERIC) continue;
        const auto& press = reinterpret_cast<const xcb_input_raw_button_press_event_t&>(*event);
        const bool isClick = press.event_type == XCB_INPUT_RAW_TOUCH_BEGIN
            || press.detail == XCB_BUTTON_INDEX_1 || press.detail == XCB_BUTTON_INDEX_3;
        if (!isClick || isPointerOverOwnWindow(connection)) continue;
        isElsewhere = true;
        m_lastClickTime = press.time;
    }
    const auto onClick = m_onClick; // it may destroy this object
    if (isElsewhere) onClick();
}
