#include "UserSigns.h"

#include <QCoreApplication>
#include <QEvent>

UserSigns::UserSigns(std::function<void()> onSign) : m_onSign(std::move(onSign))
{
    qApp->installEventFilter(this);
}

bool UserSigns::eventFilter(QObject*, QEvent* event)
{
    const QEvent::Type type = event->type();
    if (type == QEvent::KeyPress || type == QEvent::MouseButtonPress || type == QEvent::FocusIn)
        m_onSign();
    return false;
}
