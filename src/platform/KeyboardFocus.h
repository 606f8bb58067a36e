#pragma once

#include <cstdint>

// Who gets the keys, of whatever program. This goes past the window manager.

// 0 when nobody does.
std::uint32_t focusedWindow();

// With the `time` of an event nothing happens if the focus has changed since, and the window
// manager can still answer that event by a change of its own. Where the window has gone, the
// topmost one gets the keys.
void focusWindow(std::uint32_t window, std::uint32_t time = 0);

// Whether the native event only tells the window that a shortcut of the desktop is held down.
bool isFocusLostToShortcut(const void* event, std::uint32_t window);
