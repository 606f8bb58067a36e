#include "platform/TaskBarPresence.h"

#include "platform/linux/Xcb.h"
#include "support/RunTask.h"

#include <QWindow>

#include <gtest/gtest.h>

namespace {

// As the window manager sees it, once it manages the window.
bool isHidden(const QWindow& window)
{
    const XcbConnection connection = openXcbConnection();
    const auto id = xcb_window_t(window.winId());
    EXPECT_TRUE(waitUntil([&] {
        const auto managed = clientWindows(connection.get());
        return std::ranges::find(managed, id) != managed.end();
    }));
    const QByteArray states =
        windowProperty(connection.get(), id, atomNamed(connection.get(), "_NET_WM_STATE"));
    const xcb_atom_t hint = atomNamed(connection.get(), "_NET_WM_STATE_SKIP_TASKBAR");
    return states.contains(
        QByteArray::fromRawData(reinterpret_cast<const char*>(&hint), sizeof hint));
}

TEST(TaskBarPresence, HoldsForPresentAndLaterWindows)
{
    TaskBarPresence presence(true);
    QWindow first, second;
    first.setFlag(Qt::WindowStaysOnTopHint);
    first.show();
    EXPECT_FALSE(isHidden(first));

    presence.setVisible(false);
    EXPECT_TRUE(waitUntil([&] { return isHidden(first); }));
    second.setFlag(Qt::WindowStaysOnTopHint);
    second.show();
    EXPECT_TRUE(isHidden(second));

    presence.setVisible(true);
    EXPECT_TRUE(waitUntil([&] { return !isHidden(first) && !isHidden(second); }));
    second.hide();
    second.show();
    EXPECT_FALSE(isHidden(second));
}

}
