#pragma once

#include "support/WaitUntil.h"

#include <QCursor>
#include <QGuiApplication>
#include <QProcess>
#include <QScreen>
#include <QStyleHints>

#include <gtest/gtest.h>

// Somebody at a real desktop: other programs, pointer and keys, and what is to be seen.

struct Process : QProcess {
    ~Process() override
    {
        terminate();
        waitForFinished();
    }
};

inline void input(const QStringList& arguments)
{
    // On a busy machine a key may stay down for so long that it repeats itself. Window managers
    // turn that on again.
    EXPECT_EQ(QProcess::execute("xset", {"r", "off"}), 0);
    QProcess xdotool;
    xdotool.start("xdotool", arguments);
    EXPECT_TRUE(waitUntil([&] { return xdotool.state() == QProcess::NotRunning; }));
    EXPECT_EQ(xdotool.exitCode(), 0);
}
inline void movePointer(QPoint to)
{
    input({"mousemove", QString::number(to.x()), QString::number(to.y())});
}
inline QColor colorAt(QPoint place)
{
    QScreen* const screen = QGuiApplication::primaryScreen();
    const QPoint at = place / screen->devicePixelRatio();
    const QPixmap pixel = screen->grabWindow(0, at.x(), at.y(), 1, 1);
    return pixel.toImage().pixelColor(0, 0);
}
inline bool waitForColor(QPoint place, const char* color)
{
    return waitUntil([&] { return colorAt(place) == QColor(color); });
}
// What lies below the pointer already is looked at for a moment: a click that comes sooner is taken
// for one that was meant for what lay there before.
inline void pressAt(QPoint place, const QStringList& action = {"mousedown", "1"})
{
    const QPoint pointer = QCursor::pos() * QGuiApplication::primaryScreen()->devicePixelRatio();
    if ((pointer - place).manhattanLength() < 40) {
        const QDeadlineTimer moment(QGuiApplication::styleHints()->mouseDoubleClickInterval() + 50);
        waitUntil([&] { return moment.hasExpired(); });
    }
    input(
        QStringList{"mousemove", QString::number(place.x()), QString::number(place.y())} + action);
}
inline void clickAt(QPoint place) { pressAt(place, {"click", "1"}); }
// Takes a panel by its head. `onGrabbed` is told once it has taken the press; the window manager
// moves it from where the pointer is then.
inline void grabAt(QPoint place, std::function<void()>& onGrabbed)
{
    bool isGrabbed = false;
    onGrabbed = [&] { isGrabbed = true; };
    pressAt(place);
    EXPECT_TRUE(waitUntil([&] { return isGrabbed; }));
    onGrabbed = [] { };
}

// The display as two screens side by side, the second of which can be unplugged.
class TwoScreens {
public:
    TwoScreens()
    {
        xrandr({"--setmonitor", "left", "640/169x800/211+0+0", "screen"});
        xrandr({"--setmonitor", "right", "640/169x800/211+640+0", "none"});
        EXPECT_TRUE(waitUntil([] { return QGuiApplication::screens().size() == 2; }));
    }
    ~TwoScreens()
    {
        unplugRight();
        xrandr({"--delmonitor", "left"});
    }
    void unplugRight()
    {
        if (std::exchange(m_hasRight, false)) xrandr({"--delmonitor", "right"});
    }

private:
    static void xrandr(const QStringList& arguments)
    {
        EXPECT_EQ(QProcess::execute("xrandr", arguments), 0);
    }
    bool m_hasRight = true;
};
