#pragma once

#include <cstdint>

class QColor;
class QMargins;
class QPoint;
class QPointF;
class QRect;
class QScreen;
class QWindow;

// Where a point is in pixels, and back. Points have gaps between screens that are scaled.
QPoint pixelsOf(QPointF point, const QScreen& screen);
QPoint pointOf(QPoint pixels, const QScreen& screen);

// The next two are to be called each time before the window is shown.

// Lets the window stay when the user changes to another desktop. Window managers raise a window
// that asks for it later.
void showOnAllDesktops(const QWindow& window);

// Lets the window stay while another program is in use. Some window managers hide the tool windows
// of all programs but the active one.
void showWhileOthersAreActive(QWindow& window);

// The window's edges that are only there for its shadow. Window managers let them leave the screen.
void tellShadow(const QWindow& window, const QMargins& shadow);

// Keeps the window above one of another program that fills the screen. 0 ends that.
void keepAbove(const QWindow& window, std::uint32_t fullScreenWindow);

// The next two are to be called once the window is painted, each time it is shown: the window
// manager has to manage it already.

// Qt may have asked for the window's position while the window manager was still placing it, and
// would then misplace menus and move the window wrongly.
// `wanted` is where the program has put it last, in the coordinates of its windows.
void correctPosition(const QWindow& window, QPoint wanted);

// Moves the window as if it stood on that screen, also where it doesn't yet.
void moveAsOnScreen(const QWindow& window, QPoint place, const QScreen& screen);

// Puts the window below another one instead of above all.
void stackBelow(const QWindow& window, const QWindow& other);

// What the display itself shows in a part of the window that hasn't been painted yet.
void fillUnpainted(const QWindow& window, const QColor& color);

// Clicks elsewhere on the window go to what lies below it. An area that is set before the window
// manager manages the window has to be set again then. The area may be empty.
void acceptClicksWithin(const QWindow& window, const QRect& area);

// For a window that doesn't accept the keyboard, before it is on the screen. Else the window
// manager offers it the keyboard whenever another window closes, and then nobody has it.
void refuseKeyboard(const QWindow& window);

// The window that has the keyboard, of whatever program, or 0.
std::uint32_t activeWindow();
// Hands the keyboard to a window and raises it.
void activate(std::uint32_t window);
