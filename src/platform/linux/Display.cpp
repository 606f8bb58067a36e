#include "platform/Display.h"

#include "Xcb.h"

#include <xcb/composite.h>
#include <xcb/randr.h>

// Xwayland names its monitors so.
static bool isWaylandSession(xcb_connection_t* connection)
{
    const XcbReply<xcb_randr_get_monitors_reply_t> reply(xcb_randr_get_monitors_reply(
        connection, xcb_randr_get_monitors(connection, rootWindow(connection), true), nullptr));
    if (!reply) return false;
    for (auto monitor = xcb_randr_get_monitors_monitors_iterator(reply.get()); monitor.rem;
        xcb_randr_monitor_info_next(&monitor)) {
        const XcbReply<xcb_get_atom_name_reply_t> name(xcb_get_atom_name_reply(
            connection, xcb_get_atom_name(connection, monitor.data->name), nullptr));
        if (name
            && QByteArray(
                xcb_get_atom_name_name(name.get()), xcb_get_atom_name_name_length(name.get()))
                .startsWith("XWAYLAND"))
            return true;
    }
    return false;
}

std::optional<DisplayProblem> displayProblem()
{
    using enum DisplayProblem::Kind;
    const XcbConnection connection = openXcbConnection();
    if (xcb_connection_has_error(connection.get()))
        return DisplayProblem{
            NoDisplay, "There is no X11 display. Start it from a graphical X11 session."};
    if (isWaylandSession(connection.get()))
        return DisplayProblem{WaylandSession,
            "This is a Wayland session, in which the screen can't be shared. Log in to an X11 "
            "(Xorg) session."};
    if (!xcb_get_extension_data(connection.get(), &xcb_composite_id)->present)
        return DisplayProblem{NoComposite,
            "This display lacks the extension Composite, without which the screen can't be shared. "
            "Log in at the computer itself."};
    return std::nullopt;
}
