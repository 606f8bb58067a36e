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
        if (!window->isVisible() || window->flags().testFlag(Qt::BypassWindowManagerHint)) continue;
        enum : uint32_t { Remove, Add, FromApplication = 1 };
        askWindowManager(connection, xcb_window_t(window->winId()), "_NET_WM_STATE",
            {isVisible ? Remove : Add, hints[0], hints[1], FromApplication});
    }
}

// The event comes just before the window appears, when its state is still the program's to set.
bool TaskBarPresence::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() != QEvent::Show || !object->isWindowType()) return false;
    const auto& window = static_cast<const QWindow&>(*object);
    if (m_isVisible) return false;
    xcb_connection_t* const connection = displayConnection();
    if (!connection || !window.isTopLevel()) return false;
    const auto hints = hidingHints(connection);
    xcb_change_property(connection, XCB_PROP_MODE_APPEND, xcb_window_t(window.winId()),
        atomNamed(connection, "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, hints.size(), hints.data());
    return false;
}
