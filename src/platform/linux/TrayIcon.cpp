#include "platform/TrayIcon.h"

#include "platform/DesktopHabits.h"

#include <QCursor>
#include <QGuiApplication>
#include <QScreen>

namespace {

// None where a bar is at the top, too, which then is the one with the tray.
std::optional<QPoint> endOfBottomTaskBar()
{
    const QScreen* const screen = QGuiApplication::primaryScreen();
    const QRect whole = screen->geometry();
    const QRect free = workAreaOf(*screen);
    if (free.top() > whole.top() || free.bottom() == whole.bottom()) return std::nullopt;
    return QPoint(whole.right(), (free.bottom() + whole.bottom()) / 2);
}

}

TrayIcon::TrayIcon(const QIcon& icon, const QString& toolTip, std::function<void()> onClick)
    : m_icon(icon)
{
    m_icon.setToolTip(toolTip);
    // There is no menu, so both buttons do the same. The second half of a double click would undo
    // what the first one did.
    QObject::connect(&m_icon, &QSystemTrayIcon::activated,
        [this, onClick = std::move(onClick)](QSystemTrayIcon::ActivationReason reason) {
            if (reason != QSystemTrayIcon::Trigger && reason != QSystemTrayIcon::Context) return;
            m_lastClick = QCursor::pos();
            onClick();
        });
    m_icon.show();
}

std::optional<QRect> TrayIcon::geometry() const
{
    if (const QRect told = m_icon.geometry(); !told.isEmpty()) return told;
    const auto middle = m_lastClick ? m_lastClick : endOfBottomTaskBar();
    if (!middle || !QSystemTrayIcon::isSystemTrayAvailable()) return std::nullopt;
    QRect usual(0, 0, 24, 24);
    usual.moveCenter(*middle);
    return usual;
}
