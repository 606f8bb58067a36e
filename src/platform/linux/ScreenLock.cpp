#include "platform/ScreenLock.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

ScreenLock::ScreenLock()
{
    for (const char* desktop : {"freedesktop", "gnome", "cinnamon", "mate", "xfce"})
        QDBusConnection::sessionBus().connect({}, {}, QString("org.%1.ScreenSaver").arg(desktop),
            "ActiveChanged", this, SLOT(shieldChanged(bool)));
    followLoginSession();
}

void ScreenLock::followLoginSession()
{
    auto question = QDBusMessage::createMethodCall("org.freedesktop.login1",
        "/org/freedesktop/login1", "org.freedesktop.login1.Manager", "GetSession");
    question << qEnvironmentVariable("XDG_SESSION_ID", "auto");
    auto* answer =
        new QDBusPendingCallWatcher(QDBusConnection::systemBus().asyncCall(question), this);
    connect(answer, &QDBusPendingCallWatcher::finished, this, [this, answer] {
        const QDBusPendingReply<QDBusObjectPath> session = *answer;
        answer->deleteLater();
        if (session.isError()) return;
        QDBusConnection::systemBus().connect("org.freedesktop.login1", session.value().path(),
            "org.freedesktop.DBus.Properties", "PropertiesChanged", this,
            SLOT(sessionChanged(QString, QVariantMap)));
    });
}

void ScreenLock::shieldChanged(bool isActive)
{
    m_hasShield = isActive;
    update();
}

void ScreenLock::sessionChanged(const QString&, const QVariantMap& changes)
{
    m_isSessionLocked = changes.value("LockedHint", m_isSessionLocked).toBool();
    update();
}

void ScreenLock::update()
{
    const bool isNowLocked = m_hasShield || m_isSessionLocked;
    if (isNowLocked != isLocked()) isLocked.set(isNowLocked);
}
