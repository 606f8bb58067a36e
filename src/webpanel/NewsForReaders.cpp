#include "NewsForReaders.h"

#include <QAccessibleWidget>

NewsForReaders::NewsForReaders(QWidget& parent) : QWidget(&parent) { resize(0, 0); }

void NewsForReaders::tell(const QString& words)
{
    if (!std::exchange(m_isNotification, true))
        QAccessible::registerAccessibleInterface(
            new QAccessibleWidget(this, QAccessible::Notification)); // ends with this widget
    setAccessibleName(words);
    QAccessibleEvent shown(this, QAccessible::ObjectShow);
    QAccessible::updateAccessibility(&shown);
}
