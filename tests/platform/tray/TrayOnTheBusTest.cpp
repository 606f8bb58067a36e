#include "platform/TrayIcon.h"
#include "support/DesktopInput.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusContext>
#include <QDBusMessage>
#include <QThread>

// A tray like Plasma's, which draws the icons itself and doesn't tell where. It has a thread of its
// own, for Qt waits for its answers.
class TrayOnTheBus : public QObject, protected QDBusContext {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.kde.StatusNotifierWatcher")
    Q_PROPERTY(bool IsStatusNotifierHostRegistered MEMBER m_hasHost CONSTANT)

public:
    TrayOnTheBus()
    {
        m_bus.registerObject("/StatusNotifierWatcher", this, QDBusConnection::ExportAllContents);
        moveToThread(&m_thread);
        m_thread.start();
        m_bus.registerService("org.kde.StatusNotifierWatcher");
    }
    ~TrayOnTheBus() override
    {
        QMetaObject::invokeMethod(
            this, [this] { moveToThread(qApp->thread()); }, Qt::BlockingQueuedConnection);
        m_thread.quit();
        m_thread.wait();
    }

    bool hasIcon() const { return m_hasIcon; }
    void tellIcon(const char* click)
    {
        m_bus.send(QDBusMessage::createMethodCall(
                       m_icon, "/StatusNotifierItem", "org.kde.StatusNotifierItem", click)
            << 0 << 0);
    }

public Q_SLOTS:
    void RegisterStatusNotifierItem(const QString&)
    {
        if (!m_hasIcon) m_icon = message().service();
        m_hasIcon = true;
    }

private:
    QThread m_thread;
    QDBusConnection m_bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "tray");
    bool m_hasHost = true;
    QString m_icon;
    std::atomic<bool> m_hasIcon = false;
};

TEST(TrayIcon, IsWhereItWasClickedWithEitherButton)
{
    TrayOnTheBus tray;
    QPixmap green(24, 24);
    green.fill(Qt::darkGreen);
    int clicks = 0;
    const TrayIcon icon(green, "Quillfern", [&] { ++clicks; });
    ASSERT_TRUE(waitUntil([&] { return tray.hasIcon(); }));
    EXPECT_EQ(icon.geometry(), std::nullopt);

    Process taskBar;
    taskBar.start("trayer", {"--edge", "bottom", "--height", "40", "--SetPartialStrut", "true"});
    ASSERT_TRUE(waitUntil([&] { return icon.geometry().has_value(); }));
    EXPECT_TRUE(icon.geometry()->contains(1279, 780)) << "a guess, before the first click";

    for (const auto& [click, place] :
        {std::pair{"Activate", QPoint(900, 780)}, {"ContextMenu", QPoint(20, 400)}}) {
        clicks = 0;
        movePointer(place);
        tray.tellIcon(click);
        ASSERT_TRUE(waitUntil([&] { return clicks == 1; })) << click;
        movePointer({600, 300});
        EXPECT_EQ(icon.geometry()->center(), place) << click;
    }
}

#include "TrayOnTheBusTest.moc"
