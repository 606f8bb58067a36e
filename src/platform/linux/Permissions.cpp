#include "platform/Permissions.h"

#include "Xcb.h"

#include <xcb/xinput.h>

bool Permissions::canReadScreen() const
{
    const XcbConnection connection = openXcbConnection();
    if (xcb_connection_has_error(connection.get())) return false;
    const auto request = xcb_get_image(
        connection.get(), XCB_IMAGE_FORMAT_Z_PIXMAP, rootWindow(connection.get()), 0, 0, 1, 1, ~0U);
    return XcbReply<xcb_get_image_reply_t>(xcb_get_image_reply(connection.get(), request, nullptr))
        != nullptr;
}

bool Permissions::canWatchKeys() const
{
    const XcbConnection connection = openXcbConnection();
    if (xcb_connection_has_error(connection.get())) return false;
    const auto* const extension = xcb_get_extension_data(connection.get(), &xcb_input_id);
    if (!extension || !extension->present) return false;
    // Before 2.1 raw key events stop while another program holds the keyboard.
    const auto request = xcb_input_xi_query_version(connection.get(), 2, 1);
    const XcbReply<xcb_input_xi_query_version_reply_t> version(
        xcb_input_xi_query_version_reply(connection.get(), request, nullptr));
    return version
        && (version->major_version > 2
            || (version->major_version == 2 && version->minor_version >= 1));
}
