#pragma once

#include "DisplayWatch.h"

#include <cstdint>
#include <vector>

class QWidget;

// Windows that belong to no window manager: none can close, tile or minimize them, leave them on
// one workspace, or hand them the keyboard. While this lives they stay above all managed windows,
// and below openbox's menus. They don't fight with others of their kind, such as menus and screen
// lockers.
class UnmanagedWindows {
public:
    UnmanagedWindows();

    // Makes it one of them, before it is shown for the first time.
    static void add(QWidget& window);
    // The ids of those that are shown.
    static std::vector<std::uint32_t> shown();

private:
    static void followEvents(xcb_connection_t* connection);
    static void restack(xcb_connection_t* connection);

    const DisplayWatch m_watch;
};
