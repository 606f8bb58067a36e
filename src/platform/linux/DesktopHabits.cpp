#include "platform/DesktopHabits.h"

#include "Xcb.h"

int roomForNotifications()
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return 0;
    const xcb_window_t manager = idProperty(
        connection, rootWindow(connection), atomNamed(connection, "_NET_SUPPORTING_WM_CHECK"));
    const QByteArray name =
        windowProperty(connection, manager, atomNamed(connection, "_NET_WM_NAME"));
    return name == "GNOME Shell" ? 120 : 0;
}

// Desktops tell it to all toolkits by XSETTINGS, under GTK's name.
bool areAnimationsSwitchedOff()
{
    const XcbConnection own = openXcbConnection();
    xcb_connection_t* const connection = own.get();
    if (xcb_connection_has_error(connection)) return false;
    const QByteArray settings = windowProperty(connection,
        selectionOwner(connection, "_XSETTINGS_S0"), atomNamed(connection, "_XSETTINGS_SETTINGS"));
    // A serial number and the value follow the name, which needs no padding.
    const QByteArray name = "Gtk/EnableAnimations";
    const qsizetype found = settings.indexOf(name);
    return found >= 0 && settings.mid(found + name.size() + 4, 4) == QByteArray(4, 0);
}
