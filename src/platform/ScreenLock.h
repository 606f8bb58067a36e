#pragma once

#include "DisplayWatch.h"
#include "base/Clock.h"
#include "base/Published.h"

#include <QObject>
#include <QVariantMap>

// Whether the desktop is locked, so that whoever speaks or types may be somebody else.
class ScreenLock : public QObject {
    Q_OBJECT
public:
    explicit ScreenLock(const Clock& clock);

    PublishedBy<ScreenLock, bool> isLocked;

    // Somebody uses this program by hand.
    void noteUse() { m_lastUse = m_clock.now(); }
    // As a touch does, for who listens and speaks touches nothing. Only for an hour after the last
    // use: a radio is answered, too, and an empty desk must lock.
    void putOff() const;

private Q_SLOTS:
    void shieldChanged(bool isActive);
    void sessionChanged(const QString& interface, const QVariantMap& changes);

private:
    void followLoginSession();
    void followRootWindow(xcb_connection_t* connection);
    void update();

    const Clock& m_clock;
    QDateTime m_lastUse = m_clock.now();
    bool m_hasShield = false; // the screen saver's
    bool m_isSessionLocked = false; // as the login manager knows it
    bool m_isBehindXScreenSaver = false;
    bool m_isOffScreen = false; // another virtual terminal is shown, as by light-locker
    const DisplayWatch m_watch;
};
