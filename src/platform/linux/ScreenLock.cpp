#include "platform/ScreenLock.h"

#include "Xcb.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

ScreenLock::ScreenLock(const Clock& clock)
    : m_clock(clock)
    , m_watch([](auto connection) { selectRootEvents(connection, XCB_EVENT_MASK_PROPERTY_CHANGE); },
          [this](auto connection) { followRootWindow(connection); })
{
    for (const char* desktop : {"freedesktop", "gnome", "cinnamon", "mate", "xfce"})
        QDBusConnection::sessionBus().connect({}, {}, QString("org.%1.ScreenSaver").arg(desktop),
            "ActiveChanged", this, SLOT(shieldChanged(bool)));
    followLoginSession();
}

void ScreenLock::putOff() const
{
    if (isLocked() || m_lastUse.secsTo(m_clock.now()) > 3600) return;
    xcb_force_screen_saver(m_watch.connection(), XCB_SCREEN_SAVER_RESET);
    xcb_flush(m_watch.connection());
    // XScreenSaver counts for itself.
    xcb_connection_t* const connection = displayConnection();
    const xcb_atom_t version = atomNamed(connection, "_SCREENSAVER_VERSION");
    for (const xcb_window_t window : topLevelWindows(connection))
        if (!windowProperty(connection, window, version).isEmpty())
            tellWindow(connection, window, "SCREENSAVER", {atomNamed(connection, "DEACTIVATE")});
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

// Some lockers say nothing on any bus. The first value of XScreenSaver's status is 0 while it shows
// nothing. Others have the password asked for on another virtual terminal.
void ScreenLock::followRootWindow(xcb_connection_t* connection)
{
    const xcb_atom_t status = atomNamed(connection, "_SCREENSAVER_STATUS");
    const xcb_atom_t hasTerminal = atomNamed(connection, "XFree86_has_VT");
    const auto valueOf = [connection](xcb_atom_t property) {
        return idProperty(connection, rootWindow(connection), property);
    };
    while (const XcbReply<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) {
        if (event->response_type != XCB_PROPERTY_NOTIFY) continue;
        const auto changed = reinterpret_cast<const xcb_property_notify_event_t&>(*event).atom;
        if (changed == status) m_isBehindXScreenSaver = valueOf(status) != 0;
        if (changed == hasTerminal) m_isOffScreen = valueOf(hasTerminal) == 0;
    }
    update();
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
    const bool isNowLocked =
        m_hasShield || m_isSessionLocked || m_isBehindXScreenSaver || m_isOffScreen;
    if (isNowLocked != isLocked()) isLocked.set(isNowLocked);
}
