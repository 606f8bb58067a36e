#include "panels/Panel.h"
#include "panels/PanelPlacement.h"
#include "platform/linux/Xcb.h"
#include "support/DesktopInput.h"
#include "support/SamplePanel.h"

#include <QRegularExpression>
#include <QWindow>

#include <gtest/gtest.h>

// What people do to a panel, under each window manager. The right screen is one of 150 %.
class KeptSizeTest : public testing::Test {
protected:
    KeptSizeTest()
    {
        panel.show({QPoint(100, 200), size});
        EXPECT_TRUE(waitUntil([&] { return panel.window()->host().dragOverlay().isVisible(); }));
        EXPECT_TRUE(waitUntil([&] { return panel.window()->isActiveWindow(); }));
    }

    // The panel in pixels, as the display has it.
    QRect shown()
    {
        QProcess xwininfo;
        xwininfo.start("xwininfo", {"-id", QString::number(panel.window()->winId())});
        xwininfo.waitForFinished();
        const QString text = xwininfo.readAll();
        const auto number = [&](const QString& name) {
            return QRegularExpression(name + ": +(-?\\d+)").match(text).captured(1).toInt();
        };
        const int rim = qRound((panel.window()->width() - panel.geometry().width()) / 2
            * panel.window()->devicePixelRatio());
        return QRect(number("Absolute upper-left X"), number("Absolute upper-left Y"),
            number("Width"), number("Height"))
            .marginsRemoved({rim, rim, rim, rim});
    }

    // By its head.
    void dragTo(QPoint place)
    {
        const QPoint from = shown().topLeft();
        const QPoint head = from + QPoint(120, 20);
        grabAt(head, panel.window()->host().dragOverlay().onGrabbed);
        // The window manager needs a moment to take over.
        int step = 0;
        EXPECT_TRUE(waitUntil([&] {
            movePointer(head + QPoint(30 + step++ % 30, 30));
            return shown().topLeft() != from;
        }));
        for (int step = 1; step <= 10; ++step) movePointer(head + (place - head) * step / 10);
        letWindowManagerAnswer();
        input({"mouseup", "1"});
        letWindowManagerAnswer(); // until then it would take the next press
    }

    // It takes requests in their order, and the last one here shows.
    void letWindowManagerAnswer()
    {
        QWidget other(nullptr, Qt::Tool | Qt::WindowDoesNotAcceptFocus);
        other.setAttribute(Qt::WA_ShowWithoutActivating);
        other.setGeometry(0, 700, 20, 20);
        other.show();
        EXPECT_TRUE(waitUntil([&] { return other.windowHandle()->isExposed(); }));
    }

    // The page has all of it.
    testing::AssertionResult comesToBe(QSize pixels)
    {
        letWindowManagerAnswer();
        QString page;
        const bool holds = waitUntil([&] {
            WebPanelWindow& window = *panel.window();
            page = evaluate(window.host(), "`${innerWidth}x${innerHeight}`").toString();
            return shown().size() == pixels
                && panel.geometry().size() * window.devicePixelRatio() == pixels
                && page == QString("%1x%2").arg(window.width()).arg(window.height());
        });
        return testing::AssertionResult(holds)
            << QDebug::toString(shown()).toStdString() << " for "
            << QDebug::toString(panel.geometry()).toStdString() << ", page " << page.toStdString();
    }

    const QSize size{320, 381};
    TwoScreens desktop;
    SampleController sample;
    WebPanelEngine engine{PAGES, [](const QUrl&) { }};
    Panel panel{engine, "sample", sample.page};
};

TEST_F(KeptSizeTest, IsNeitherMaximizedNorTiled)
{
    dragTo({300, 0});
    EXPECT_TRUE(comesToBe(size));
    for (const char* key : {"super+Up", "alt+F10", "super+Left", "super+Prior"}) {
        input({"key", key});
        EXPECT_TRUE(comesToBe(size)) << key;
    }
    panel.window()->windowHandle()->setWindowState(Qt::WindowMaximized); // as a task bar asks
    EXPECT_TRUE(comesToBe(size));

    panel.setGeometry({100, 100, 400, 500}); // its own wish counts
    EXPECT_TRUE(comesToBe({400, 500}));
}

TEST_F(KeptSizeTest, TakesAPressRightAfterADragUpwards)
{
    panel.setGeometry({QPoint(100, 400), size});
    ASSERT_TRUE(waitUntil([&] { return shown().top() > 300; }));
    dragTo({220, 100}); // with each step the pointer leaves it
    int grabs = 0;
    panel.window()->host().dragOverlay().onGrabbed = [&] { ++grabs; };
    input({"mousedown", "1"});
    EXPECT_TRUE(waitUntil([&] { return grabs == 1; }));
    letWindowManagerAnswer();
    input({"mouseup", "1"});
}

TEST_F(KeptSizeTest, IsOnAllDesktopsAndComesBackWhenItWasMinimized)
{
    if (qgetenv("TEST_WINDOW_MANAGER") == "i3") GTEST_SKIP() << "it puts no window away";
    xcb_connection_t* const connection = displayConnection();
    const auto window = xcb_window_t(panel.window()->winId());
    input({"set_num_desktops", "2"});
    panel.hide();
    letWindowManagerAnswer();
    panel.show({QPoint(100, 200), size});
    letWindowManagerAnswer();
    EXPECT_TRUE(waitUntil([&] {
        return idProperty(connection, window, atomNamed(connection, "_NET_WM_DESKTOP")) == ~0U;
    }));

    input({"windowminimize", QString::number(window)});
    ASSERT_TRUE(waitUntil([&] { return panel.window()->isMinimized(); }));
    panel.show({QPoint(100, 200), size});
    EXPECT_TRUE(waitUntil([&] {
        return managedStateOf(connection, window, atomNamed(connection, "WM_STATE"))
            == ManagedState::Shown;
    }));
}

TEST_F(KeptSizeTest, IsWholeOnAScreenOfAnotherScale)
{
    dragTo({900, 100});
    EXPECT_TRUE(comesToBe({480, 573})); // 382 points
    EXPECT_TRUE(waitUntil([&] { return QRect(640, 0, 640, 800).contains(shown()); }));
    dragTo({200, 100});
    EXPECT_TRUE(comesToBe(size));
}

TEST_F(KeptSizeTest, IsNoLargerThanItsScreen)
{
    const QRect right = screenOf({700, 100, 10, 10}); // 427 by 533 points
    panel.hide();
    movePointer({700, 100});
    panel.show(centeredIn(right, {860, 620}));
    EXPECT_TRUE(comesToBe({639, 798}));
    EXPECT_TRUE(waitUntil([&] { return QRect(640, 0, 640, 800).contains(shown()); }));
}
