#include "platform/ApplicationIdentity.h"

#include "platform/Permissions.h"
#include "support/PrivateDisplay.h"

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
}

}
