#include "platform/LoginItem.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

class LoginItemTest : public testing::Test {
protected:
    ~LoginItemTest() override { qunsetenv("XDG_CONFIG_HOME"); }

    QTemporaryDir m_folder;
    const bool m_isPrivate = qputenv("XDG_CONFIG_HOME", m_folder.path().toUtf8());
    const LoginItem m_item{"example.program", "Program", "/opt/a \"b\" $c 100%/program"};
};

TEST_F(LoginItemTest, StartsTheProgramWhateverItsPathHolds)
{
    EXPECT_EQ(m_item.status(), LoginItem::Status::NotRegistered);
    EXPECT_EQ(m_item.registerItem(), "");
    EXPECT_EQ(m_item.status(), LoginItem::Status::Enabled);

    QFile file(m_folder.filePath("autostart/example.program.desktop"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_THAT(file.readAll().toStdString(),
        testing::HasSubstr(R"(Exec="/opt/a \\"b\\" \\$c 100%%/program" --at-login)"));
}

TEST_F(LoginItemTest, TellsWhatTheUserSwitchedOff)
{
    for (const char* line : {"Hidden=true", "X-GNOME-Autostart-enabled=false"}) {
        QDir(m_folder.path()).mkpath("autostart");
        QFile file(m_folder.filePath("autostart/example.program.desktop"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write("[Desktop Entry]\nExec=program\n" + QByteArray(line));
        file.close();
        EXPECT_EQ(m_item.status(), LoginItem::Status::Disabled) << line;
    }
}

TEST_F(LoginItemTest, ReportsAFailure)
{
    QFile file(m_folder.filePath("autostart"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly)); // a file where the folder should be
    EXPECT_NE(m_item.registerItem(), "");
}

}
