#pragma once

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
const QScreen& screenWith(QPoint pixel, const QScreen& otherwise);

// The next two are to be called each time before the window is shown.

// Lets the window stay when the user changes to another desktop.
void showOnAllDesktops(const QWindow& window);

// Lets the window stay while another program is in use. Some window managers hide the tool windows
// of all programs but the active one.
void showWhileOthersAreActive(QWindow& window);

// KWin misses showOnAllDesktops(), and is asked once it manages the window.
void askForAllDesktops(const QWindow& window);

// The window's edges that are only there for its shadow. Window managers let them leave the screen.
void tellShadow(const QWindow& window, const QMargins& pixels);

// Qt may have asked for the window's position while the window manager was still placing it, and
// would then misplace menus and move the window wrongly. To be called once the window is painted,
// each time it is shown: the window manager has to manage it already.
// `wanted` is where the program has put it last, in the coordinates of its windows.
void correctPosition(const QWindow& window, QPoint wanted);

// Moves the window as if it stood on that screen, also where it doesn't yet.
void moveAsOnScreen(const QWindow& window, QPoint place, const QScreen& screen);

// What the display itself shows in a part of the window that hasn't been painted yet.
void fillUnpainted(const QWindow& window, const QColor& color);

// Clicks elsewhere on the window go to what lies below it. An area that is set before the window
// manager manages the window has to be set again then. The area may be empty.
void acceptClicksWithin(const QWindow& window, const QRect& area);
