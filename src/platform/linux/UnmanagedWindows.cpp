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

static std::vector<std::uint32_t> idsOf(std::predicate<const QWindow&> auto isMeant)
{
    std::vector<std::uint32_t> ids;
    for (const QWindow* window : QGuiApplication::topLevelWindows())
        if (window->flags().testFlag(Qt::BypassWindowManagerHint) && isMeant(*window))
            ids.push_back(std::uint32_t(window->winId()));
    return ids;
}

// openbox opens them, and its switcher, right below a window of its own. Our windows are above that
// when they are made. They go below it together, for those that aren't shown yet have their place
// among the others, too.
static void goBelowMenusOfOpenbox(xcb_connection_t* connection)
{
    if (windowManagerName(connection) != "Openbox") return;
    const auto own = idsOf([](const QWindow& window) { return window.handle(); });
    const auto stack = topLevelWindows(connection);
    const auto ceiling = std::ranges::find(stack, windowManagerWindow(connection));
    for (const xcb_window_t window : std::ranges::subrange(ceiling, stack.end())) {
        const uint32_t place[] = {*ceiling, XCB_STACK_MODE_BELOW};
        if (std::ranges::count(own, window))
            xcb_configure_window(connection, window,
                XCB_CONFIG_WINDOW_SIBLING | XCB_CONFIG_WINDOW_STACK_MODE, place);
    }
}

UnmanagedWindows::UnmanagedWindows()
    : m_watch(
          [](auto connection) { selectRootEvents(connection, XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY); },
          [](auto connection) { followEvents(connection); })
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
    return idsOf([](const QWindow& window) { return window.isVisible(); });
}

void UnmanagedWindows::followEvents(xcb_connection_t* connection)
{
    bool hasComeAny = false;
    const auto takeEvents = [&] {
        bool hadAny = false;
        for (; const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(connection)};
            hadAny = true)
            hasComeAny |= (event->response_type & 0x7f) == XCB_MAP_NOTIFY;
        return hadAny;
    };
    while (takeEvents()) {
        if (std::exchange(hasComeAny, false)) goBelowMenusOfOpenbox(connection);
        restack(connection);
    }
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
