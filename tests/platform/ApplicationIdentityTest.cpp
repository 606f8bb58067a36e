#include "platform/ApplicationIdentity.h"

#include "platform/Permissions.h"
#include "platform/RunningApplications.h"
#include "platform/linux/Xcb.h"
#include "support/PrivateDisplay.h"
#include "support/RunTask.h"

#include <QDir>
#include <QTemporaryDir>

#include <filesystem>
#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

class DesktopFiles {
public:
    QString folder(const QString& name) const { return m_folder.filePath(name); }

    void write(const QString& path, const QByteArray& lines) const
    {
        QDir().mkpath(QFileInfo(folder(path)).path());
        QFile file(folder(path));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(
            "[Desktop Entry]\nType=Application\n" + lines + "\n[Desktop Action x]\nName=Wrong\n");
    }

private:
    QTemporaryDir m_folder;
};

TEST(ApplicationIdentity, FollowsWhatTheWindowSays)
{
    const DesktopFiles files;
    files.write("user/browser.desktop", "Name=Browser\nStartupWMClass=Browser-stable\nIcon=globe");
    files.write("user/web-app.desktop", "Name=Mail on the web\nStartupWMClass=crx_mail");
    files.write("user/kde/Paint.desktop", "Name=Kolour");
    files.write("system/kde/Paint.desktop", "Name=Overridden");
    files.write("system/debian-xterm.desktop", "Name=XTerm");
    files.write("system/org.example.Notes.desktop", "Name=Notes");
    files.write("system/removed.desktop", "Name=Removed\nHidden=true");
    const InstalledApplications installed({files.folder("user"), files.folder("system")});

    const struct {
        InstalledApplications::WindowLabels labels;
        ApplicationIdentity owner;
    } cases[] = {
        {{"org.example.Notes", "notes", "Notes"}, {"org.example.Notes", "Notes", ""}},
        {{"org.example.Unknown", "other", "Other"}, {"org.example.Unknown", "Other", ""}},
        {{"", "Navigator", "browser-Stable"}, {"browser", "Browser", "globe"}},
        {{"", "crx_mail", "Browser-stable"}, {"web-app", "Mail on the web", ""}},
        {{"", "xterm", "XTerm"}, {"debian-xterm", "XTerm", ""}},
        {{"", "notes", "org.example.notes"}, {"org.example.Notes", "Notes", ""}},
        {{"", "p", "kde-paint"}, {"kde-Paint", "Kolour", ""}},
        {{"", "removed", "removed"}, {"removed", "removed", ""}},
        {{"", "Mail", "Nowhere"}, {"Nowhere", "Nowhere", ""}},
        {{"", "", ""}, {}},
    };
    for (const auto& [labels, owner] : cases)
        EXPECT_EQ(installed.ownerOf(labels), owner) << qPrintable(labels.className);

    EXPECT_FALSE(installed.withIdentifier("later"));
    files.write("user/later.desktop", "Name=Later");
    namespace fs = std::filesystem;
    fs::last_write_time(files.folder("user").toStdString(), fs::file_time_type::clock::now() + 1s);
    EXPECT_TRUE(installed.withIdentifier("later")) << "installed while the program runs";
}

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
}

TEST(Permissions, AreWhatTheDisplayAllows)
{
    const Permissions permissions;
    {
        const PrivateDisplay display;
        EXPECT_TRUE(permissions.canReadScreen());
        EXPECT_TRUE(permissions.canWatchKeys());
    }
    qputenv("DISPLAY", ":nowhere");
    EXPECT_FALSE(permissions.canReadScreen());
    EXPECT_FALSE(permissions.canWatchKeys());
    const InstalledApplications installed;
    EXPECT_TRUE(RunningApplications(installed).applications().empty());
}

}
