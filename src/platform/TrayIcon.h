#pragma once

#include <QSystemTrayIcon>

#include <functional>

// The program's icon in the desktop's tray. A tray that starts later gets it, too; some desktops
// have none.
class TrayIcon {
public:
    TrayIcon(const QIcon& icon, const QString& toolTip, std::function<void()> onClick);

    // Where it is on the screen. Many trays don't tell: then where it was clicked last, and before
    // that the end of a task bar at the bottom.
    std::optional<QRect> geometry() const;

private:
    QSystemTrayIcon m_icon;
    std::optional<QPoint> m_lastClick;
};
