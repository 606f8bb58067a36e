#pragma once

#include <cstdint>

// Who gets the keys, of whatever program. This goes past the window manager.

// 0 when nobody does.
std::uint32_t focusedWindow();

// With the `time` of an event nothing happens if the focus has changed since, and the window
// manager can still answer that event by a change of its own. Where the window has gone, the
// topmost one gets the keys.
void focusWindow(std::uint32_t window, std::uint32_t time = 0);

// To be called when the pointer has come into an unmanaged window. After its switcher xfwm4 keeps
// the keyboard until it hears of such an event, and of these windows it hears nothing.
void tellOfPointer();

// False for a window that has been closed or put away.
bool canBeFocused(std::uint32_t window);

// What a native event tells the window. `ToShortcut` only says that one of the desktop's is held
// down.
enum class FocusLoss { None, ToShortcut, ToWindow };
FocusLoss focusLossIn(const void* event, std::uint32_t window);
