#include "platform/ScreenLock.h"
#include "support/DesktopInput.h"

#include <QDBusConnection>
#include <QDBusMessage>

// XScreenSaver's status, and whether the display has the virtual terminal that is shown
TEST(ScreenLock, FollowsThoseThatOnlyTheDisplayKnowsOf)
{
    const ScreenLock lock;
    const struct {
        const char* property;
        const char* value;
        bool isLocked;
    } cases[] = {{"_SCREENSAVER_STATUS", "483,1700000000,0", true},
        {"_SCREENSAVER_STATUS", "0,1700000009,50", false},
        {"_SCREENSAVER_STATUS", "484,1700000020,50", true},
        {"_SCREENSAVER_STATUS", "0,1700000029,50", false}, {"XFree86_has_VT", "0", true},
        {"XFree86_has_VT", "1", false}};
    for (const auto& [property, value, isLocked] : cases) {
        QProcess::execute("xprop", {"-root", "-f", property, "32i", "-set", property, value});
        EXPECT_TRUE(waitUntil([&] { return lock.isLocked() == isLocked; })) << property << value;
    }
}

TEST(ScreenLock, FollowsEachDesktopsOwn)
{
    const ScreenLock lock;
    for (const QString desktop : {"freedesktop", "gnome", "cinnamon", "mate", "xfce"})
        for (const bool isLocked : {true, false}) {
            const QString name = "org." + desktop + ".ScreenSaver";
            QDBusConnection::sessionBus().send(
                QDBusMessage::createSignal(
                    "/" + QString(name).replace('.', '/'), name, "ActiveChanged")
                << isLocked);
            EXPECT_TRUE(waitUntil([&] { return lock.isLocked() == isLocked; }))
                << desktop.toStdString();
        }
}
