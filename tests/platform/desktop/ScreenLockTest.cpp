#include "platform/ScreenLock.h"

#include "platform/WindowHints.h"
#include "platform/linux/Xcb.h"
#include "support/DesktopInput.h"

#include <QAbstractNativeEventFilter>
#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QWindow>

namespace {

// Stands in for the one that LXQt has. Counts how often it was put off.
class XScreenSaver : QAbstractNativeEventFilter {
public:
    XScreenSaver()
    {
        m_window.create();
        QProcess::execute("xprop",
            {"-id", QString::number(m_window.winId()), "-f", "_SCREENSAVER_VERSION", "8s", "-set",
                "_SCREENSAVER_VERSION", "6.06"});
        QCoreApplication::instance()->installNativeEventFilter(this);
    }
    int count = 0;

private:
    bool nativeEventFilter(const QByteArray&, void* event, qintptr*) override
    {
        const auto& message = *static_cast<xcb_client_message_event_t*>(event);
        count += (message.response_type & 0x7f) == XCB_CLIENT_MESSAGE
            && message.window == m_window.winId() && message.type == m_type
            && message.data.data32[0] == m_order;
        return false;
    }

    QWindow m_window;
    const xcb_atom_t m_type = atomNamed(displayConnection(), "SCREENSAVER");
    const xcb_atom_t m_order = atomNamed(displayConnection(), "DEACTIVATE");
};

}

// XScreenSaver's status, and whether the display has the virtual terminal that is shown
TEST(ScreenLock, FollowsThoseThatOnlyTheDisplayKnowsOf)
{
    const SystemClock clock;
    const ScreenLock lock(clock);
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
    const SystemClock clock;
    const ScreenLock lock(clock);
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

// The display's own screen saver lies above all windows until somebody touches something.
TEST(ScreenLock, IsPutOffForAnHourAfterTheLastUse)
{
    using namespace std::chrono_literals;
    ManualClock clock(QDateTime::currentDateTimeUtc());
    ScreenLock lock(clock);
    QWindow window;
    window.setGeometry(100, 100, 200, 200);
    window.create();
    fillUnpainted(window, "steelblue");
    window.show();
    XScreenSaver other;
    const auto isPutOff = [&] {
        EXPECT_TRUE(waitForColor({200, 200}, "steelblue"));
        QProcess::execute("xset", {"s", "noblank", "s", "activate"});
        EXPECT_NE(colorAt({200, 200}), "steelblue");
        lock.putOff();
        QProcess::execute("xset", {"r", "on"}); // by then the display has done it
        const bool isSeen = colorAt({200, 200}) == "steelblue";
        QProcess::execute("xset", {"s", "reset"});
        QCoreApplication::processEvents();
        EXPECT_EQ(std::exchange(other.count, 0), isSeen);
        return isSeen;
    };
    clock.advance(59min);
    EXPECT_TRUE(isPutOff());
    clock.advance(2min);
    EXPECT_FALSE(isPutOff()) << "only a radio is answered";
    lock.noteUse();
    EXPECT_TRUE(isPutOff());
    QProcess::execute("xprop",
        {"-root", "-f", "_SCREENSAVER_STATUS", "32i", "-set", "_SCREENSAVER_STATUS", "483"});
    EXPECT_TRUE(waitUntil([&] { return lock.isLocked(); }));
    EXPECT_FALSE(isPutOff());
    QProcess::execute("xprop", {"-root", "-remove", "_SCREENSAVER_STATUS"});
}
