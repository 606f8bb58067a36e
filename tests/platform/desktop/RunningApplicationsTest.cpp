#include "platform/RunningApplications.h"

#include "platform/linux/Xcb.h"
#include "support/PrivateDisplay.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {

class Window {
public:
    Window(xcb_connection_t* connection, const QByteArray& className, uint32_t processId)
        : m_connection(connection)
    {
        xcb_create_window(connection, 0, id, rootWindow(connection), 0, 0, 10, 10, 0,
            XCB_WINDOW_CLASS_COPY_FROM_PARENT, XCB_COPY_FROM_PARENT, 0, nullptr);
        const QByteArray classes = className.toLower() + '\0' + className + '\0';
        xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id, XCB_ATOM_WM_CLASS,
            XCB_ATOM_STRING, 8, uint32_t(classes.size()), classes.data());
        xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id,
            atomNamed(connection, "_NET_WM_PID"), XCB_ATOM_CARDINAL, 32, 1, &processId);
    }
    void destroy() const { xcb_destroy_window(m_connection, id), xcb_flush(m_connection); }

private:
    xcb_connection_t* m_connection;

public:
    const xcb_window_t id = xcb_generate_id(m_connection);
};

void setClientList(xcb_connection_t* connection, const std::vector<xcb_window_t>& windows)
{
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, rootWindow(connection),
        atomNamed(connection, "_NET_CLIENT_LIST"), XCB_ATOM_WINDOW, 32, uint32_t(windows.size()),
        windows.data());
    xcb_flush(connection);
}

TEST(RunningApplications, FollowTheWindowsOfOtherProcesses)
{
    const PrivateDisplay display;
    const XcbConnection connection = openXcbConnection();
    const Window editor(connection.get(), "Editor", 1);
    const Window secondEditor(connection.get(), "Editor", 1);
    const Window player(connection.get(), "Player", 2);
    const Window own(connection.get(), "Own", uint32_t(QCoreApplication::applicationPid()));
    setClientList(connection.get(), {editor.id, own.id});

    const InstalledApplications installed{QStringList()};
    const RunningApplications running(installed);
    int changes = 0;
    const auto observation = running.applications.observeChanges([&](const auto&) { ++changes; });
    const auto names = [&] {
        QStringList found;
        for (const auto& application : running.applications()) found << application.name;
        return found.join(' ');
    };
    EXPECT_EQ(names(), "Editor");

    setClientList(connection.get(), {editor.id, own.id, secondEditor.id});
    setClientList(connection.get(), {editor.id, own.id, secondEditor.id, player.id});
    EXPECT_TRUE(waitUntil([&] { return names() == "Editor Player"; }));
    setClientList(connection.get(), {player.id});
    EXPECT_TRUE(waitUntil([&] { return names() == "Player"; }));
    EXPECT_EQ(changes, 2) << "a further window is no further application";

    EXPECT_EQ(installed.ownerOfWindow(connection.get(), player.id).identifier, "Player");
    player.destroy();
    EXPECT_EQ(installed.ownerOfWindow(connection.get(), player.id), ApplicationIdentity());

    qputenv("DISPLAY", ":nowhere");
    EXPECT_TRUE(RunningApplications(installed).applications().empty());
}

}
