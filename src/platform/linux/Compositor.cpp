#include "platform/Compositor.h"

#include "platform/linux/Xcb.h"

#include <QGuiApplication>

#include <xcb/xfixes.h>

Compositor::Compositor()
{
    xcb_connection_t* connection = displayConnection();
    if (!connection) return;
    m_selection = atomNamed(connection, "_NET_WM_CM_S0");
    const auto* xfixes = xcb_get_extension_data(connection, &xcb_xfixes_id);
    if (xfixes && xfixes->present) {
        m_ownerChange = xfixes->first_event + XCB_XFIXES_SELECTION_NOTIFY;
        xcb_xfixes_query_version(connection, 2, 0);
        xcb_xfixes_select_selection_input(connection, rootWindow(connection), m_selection,
            XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER
                | XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY
                | XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE);
        qApp->installNativeEventFilter(this);
    }
    isRunning.set(isDesktopComposed(connection));
}

bool Compositor::nativeEventFilter(const QByteArray& type, void* event, qintptr*)
{
    if (type != "xcb_generic_event_t") return false;
    const auto* change = static_cast<xcb_xfixes_selection_notify_event_t*>(event);
    if ((change->response_type & ~0x80) == m_ownerChange && change->selection == m_selection)
        if (const bool isComposed = isDesktopComposed(displayConnection());
            isComposed != isRunning())
            isRunning.set(isComposed);
    return false;
}
