#include "platform/TrayIcon.h"
#include "platform/ClicksElsewhere.h"
#include "support/DesktopInput.h"

#include <QWidget>

class TrayIconTest : public testing::Test {
protected:
    TrayIconTest()
    {
        QPixmap green(24, 24);
        green.fill(Qt::darkGreen);
        icon.emplace(green, "Quillfern", [this] { ++clicks; });
    }
    void startTray()
    {
        tray.start("trayer",
            {"--edge", "bottom", "--align", "right", "--widthtype", "request", "--height", "24"});
        ASSERT_TRUE(waitUntil([this] { return icon->geometry().has_value(); }));
        // The tray moves its icons while it grows, and a click that comes then is lost.
        ASSERT_TRUE(waitUntil([this] { return colorAt(place()) == QColor("green"); }));
        const QDeadlineTimer moment(300);
        waitUntil([&] { return moment.hasExpired(); });
    }
    QPoint place() { return icon->geometry().value_or(QRect()).center(); }

    int clicks = 0;
    std::optional<TrayIcon> icon;
    Process tray;
};

TEST_F(TrayIconTest, TellsOfClicksOnceThereIsATray)
{
    // The tray of an earlier test may just be going.
    EXPECT_TRUE(waitUntil([this] { return !icon->geometry(); }));
    startTray();
    clickAt(place());
    EXPECT_TRUE(waitUntil([this] { return clicks == 1; }));
    input({"click", "2", "click", "--repeat", "2", "--delay", "20", "1"});
    EXPECT_TRUE(waitUntil([this] { return clicks >= 2; }));
    movePointer({5, 5});
    EXPECT_EQ(clicks, 2);
}

TEST_F(TrayIconTest, ClicksElsewhereAreThoseOnOtherProgramsOnly)
{
    startTray();
    Process other;
    other.start("xterm", {"-bg", "steelblue", "-geometry", "40x10+700+100", "-e", "cat"});
    const QPoint inOther(800, 200);
    ASSERT_TRUE(waitForColor(inOther, "steelblue"));
    QWidget own(nullptr, Qt::FramelessWindowHint);
    own.setGeometry(100, 100, 200, 200);
    own.setStyleSheet("background: red");
    own.show();
    const QPoint inOwn(200, 200);
    ASSERT_TRUE(waitForColor(inOwn, "red"));

    int elsewhere = 0;
    std::optional<ClicksElsewhere> watch;
    watch.emplace([&] { ++elsewhere; });
    clickAt(inOwn);
    clickAt(place());
    movePointer(inOther);
    input({"click", "4"}); // the wheel
    clickAt(inOther);
    EXPECT_TRUE(waitUntil([&] { return elsewhere > 0; }));
    EXPECT_EQ(elsewhere, 1);
    movePointer({600, 500}); // the desktop
    input({"click", "3"});
    EXPECT_TRUE(waitUntil([&] { return elsewhere == 2; }));

    watch.emplace([&] { watch.reset(); }); // closing a panel ends the watch
    clickAt(inOther);
    EXPECT_TRUE(waitUntil([&] { return !watch; }));
}
