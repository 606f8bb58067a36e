#include "base/Settings.h"
#include "support/FullDisk.h"
#include "support/WaitUntil.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

TEST(Settings, KeepsTypesAcrossStarts)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("new/settings.json");
    {
        Settings settings(path);
        settings.registerDefault("delay", 0);
        settings.set("flag", false);
        settings.set("names", QStringList{"one"});
        settings.set("gone", "text");
        settings.set("gone", std::optional<QString>());
    }
    EXPECT_EQ(QFile(path).permissions() & 0x0077, QFileDevice::Permissions());

    const Settings settings(path);
    EXPECT_FALSE(settings.flag("flag", true));
    EXPECT_TRUE(settings.flag("other", true));
    EXPECT_EQ(settings.value<QStringList>("names"), QStringList{"one"});
    EXPECT_FALSE(settings.value<QString>("names")) << "another type reads as absent";
    EXPECT_FALSE(settings.contains("gone"));
    EXPECT_FALSE(settings.value<int>("delay")) << "a registered default is never written";
}

TEST(Settings, StoredValueWinsOverTheRegisteredOne)
{
    Settings settings;
    settings.registerDefault("delay", 0);
    EXPECT_EQ(settings.value<int>("delay"), 0);
    settings.set("delay", 700);
    EXPECT_EQ(settings.value<int>("delay"), 700);
    settings.remove("delay");
    EXPECT_EQ(settings.value<int>("delay"), 0);
}

TEST(Settings, DamagedFileIsSetAside)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("settings.json");
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("{\"half\": ");
    file.close();

    Settings settings(path);
    settings.set("flag", true);
    EXPECT_TRUE(Settings(path).flag("flag"));
    EXPECT_EQ(QDir(folder.path()).entryList({"settings.json.*"}, QDir::Files).size(), 1);
}

TEST(Settings, FullDiskLosesNothing)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("settings.json");
    Settings settings(path);
    settings.set("hidden", "Mail");
    {
        const FullDisk disk(10);
        settings.set("hidden", "Mail and Notes");
        EXPECT_EQ(Settings(path).text("hidden"), "Mail");
    }
    EXPECT_TRUE(waitUntil([&] { return Settings(path).text("hidden") == "Mail and Notes"; }));
}

}
