#include "platform/UnmanagedWindows.h"

#include "Xcb.h"

#include <QGuiApplication>
#include <QWidget>
#include <QWindow>

// Frames are made without a window manager, too: only what they hold tells them from menus.
static bool isManaged(
    xcb_connection_t* connection, xcb_window_t window, xcb_atom_t state, int levels = 3)
{
    if (managedStateOf(connection, window, state) != ManagedState::None) return true;
    return levels > 0 && std::ranges::any_of(childrenOf(connection, window), [&](auto child) {
        return isManaged(connection, child, state, levels - 1);
    });
}

UnmanagedWindows::UnmanagedWindows()
    : m_watch(
          [](auto connection) { selectRootEvents(connection, XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY); },
          [](auto connection) {
              while (dropEvents(connection)) restack(connection);
          })
{
}

void UnmanagedWindows::add(QWidget& window)
{
    // No tool window: Qt raises those whenever they are shown, above a screen locker, too.
    window.setWindowFlags(Qt::Window | Qt::FramelessWindowHint | Qt::BypassWindowManagerHint);
    window.setAttribute(Qt::WA_ShowWithoutActivating);
}

std::vector<std::uint32_t> UnmanagedWindows::shown()
{
    std::vector<std::uint32_t> ids;
    for (const QWindow* window : QGuiApplication::topLevelWindows())
        if (window->isVisible() && window->flags().testFlag(Qt::BypassWindowManagerHint))
            ids.push_back(std::uint32_t(window->winId()));
    return ids;
}

// Those that have got below a managed window go right above the topmost one, in their order.
void UnmanagedWindows::restack(xcb_connection_t* connection)
{
    const auto own = shown();
    if (own.empty()) return;
    const xcb_atom_t state = atomNamed(connection, "WM_STATE");
    const auto stack = topLevelWindows(connection);
    const auto lowest = std::ranges::find_first_of(stack, own);
    xcb_window_t topmost = XCB_WINDOW_NONE;
    for (auto each = stack.end(); each != lowest;) {
        const xcb_window_t window = *--each;
        if (std::ranges::count(own, window)) {
            const uint32_t place[] = {topmost, XCB_STACK_MODE_ABOVE};
            if (topmost)
                xcb_configure_window(connection, window,
                    XCB_CONFIG_WINDOW_SIBLING | XCB_CONFIG_WINDOW_STACK_MODE, place);
        } else if (!topmost && isMapped(connection, window)
            && isManaged(connection, window, state)) {
            topmost = window;
        }
    }
    xcb_flush(connection);
}
