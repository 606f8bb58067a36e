#pragma once

class QWindow;

// Lets a window stay when the user changes to another desktop. To be called each time before it
// is shown.
void showOnAllDesktops(const QWindow& window);

// Qt may have asked for the window's position while the window manager was still placing it, and
// would then misplace menus and move the window wrongly. To be called once the window is painted.
void correctPosition(QWindow& window);
