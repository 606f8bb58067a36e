#include "platform/TrayIcon.h"

TrayIcon::TrayIcon(const QIcon& icon, const QString& toolTip, std::function<void()> onClick)
    : m_icon(icon)
{
    m_icon.setToolTip(toolTip);
    // The second half of a double click would undo what the first one did.
    QObject::connect(&m_icon, &QSystemTrayIcon::activated,
        [onClick = std::move(onClick)](QSystemTrayIcon::ActivationReason reason) {
            if (reason == QSystemTrayIcon::Trigger) onClick();
        });
    m_icon.show();
}

std::optional<QRect> TrayIcon::geometry() const
{
    const QRect place = m_icon.geometry();
    if (place.isEmpty()) return std::nullopt;
    return place;
}
