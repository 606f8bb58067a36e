#pragma once

#include "DisplayWatch.h"
#include "base/Published.h"

#include <QObject>
#include <QVariantMap>

// Whether the desktop is locked, so that whoever speaks or types may be somebody else.
class ScreenLock : public QObject {
    Q_OBJECT
public:
    ScreenLock();

    PublishedBy<ScreenLock, bool> isLocked;

private Q_SLOTS:
    void shieldChanged(bool isActive);
    void sessionChanged(const QString& interface, const QVariantMap& changes);

private:
    void followLoginSession();
    void followRootWindow(xcb_connection_t* connection);
    void update();

    bool m_hasShield = false; // the screen saver's
    bool m_isSessionLocked = false; // as the login manager knows it
    bool m_isBehindXScreenSaver = false;
    bool m_isOffScreen = false; // another virtual terminal is shown, as by light-locker
    const DisplayWatch m_watch;
};
