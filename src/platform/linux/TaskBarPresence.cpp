#include "platform/TaskBarPresence.h"

#include "Xcb.h"

#include <QGuiApplication>
#include <QWindow>

namespace {

std::array<xcb_atom_t, 2> hidingHints(xcb_connection_t* connection)
{
    return {atomNamed(connection, "_NET_WM_STATE_SKIP_TASKBAR"),
        atomNamed(connection, "_NET_WM_STATE_SKIP_PAGER")};
}

}

TaskBarPresence::TaskBarPresence(bool isVisible) : m_isVisible(isVisible)
{
    qApp->installEventFilter(this);
}

// Once a window is shown, its state is the window manager's, which is asked to change it.
void TaskBarPresence::setVisible(bool isVisible)
{
    m_isVisible = isVisible;
    xcb_connection_t* const connection = displayConnection();
    if (!connection) return;
    const auto hints = hidingHints(connection);
    for (const QWindow* const window : QGuiApplication::topLevelWindows()) {
        if (!window->isVisible()) continue;
        xcb_client_message_event_t request{};
        request.response_type = XCB_CLIENT_MESSAGE;
        request.format = 32;
        request.window = xcb_window_t(window->winId());
        request.type = atomNamed(connection, "_NET_WM_STATE");
        enum { Remove, Add, FromApplication = 1 };
        request.data.data32[0] = isVisible ? Remove : Add;
        request.data.data32[1] = hints[0];
        request.data.data32[2] = hints[1];
        request.data.data32[3] = FromApplication;
        xcb_send_event(connection, false, rootWindow(connection),
            XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
            reinterpret_cast<const char*>(&request));
    }
    xcb_flush(connection);
}

// The event comes just before the window appears, when its state is still the program's to set.
bool TaskBarPresence::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() != QEvent::Show || m_isVisible || !object->isWindowType()) return false;
    const auto& window = static_cast<const QWindow&>(*object);
    xcb_connection_t* const connection = displayConnection();
    if (!connection || !window.isTopLevel()) return false;
    const auto hints = hidingHints(connection);
    xcb_change_property(connection, XCB_PROP_MODE_APPEND, xcb_window_t(window.winId()),
        atomNamed(connection, "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, hints.size(), hints.data());
    return false;
}
