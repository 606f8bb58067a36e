#include "app/DockIconVisibilityManager.h"
#include "app/GeminiLiveSessionSounds.h"
#include "app/WindowPositionManager.h"

#include <gtest/gtest.h>

namespace {

TEST(DockIcon, IsVisibleUntilHidden)
{
    Settings settings;
    DockIconVisibilityManager manager(settings);
    EXPECT_TRUE(manager.isDockIconVisible());
    int changes = 0;
    const auto observation = manager.isDockIconVisible.observeChanges([&](bool) { ++changes; });
    manager.setDockIconVisible(false);
    manager.setDockIconVisible(false);
    EXPECT_EQ(changes, 1);
    EXPECT_FALSE(DockIconVisibilityManager(settings).isDockIconVisible());
}

struct CountingSound : ShortSound {
    explicit CountingSound(int& count) : plays(count) { }
    void play() override { ++plays; }
    int& plays;
};

TEST(SessionSounds, PlayUnlessSwitchedOff)
{
    Settings settings;
    int connected = 0, ended = 0;
    const GeminiLiveSessionSounds sounds(settings, std::make_unique<CountingSound>(connected),
        std::make_unique<CountingSound>(ended));
    const QString& key = UserDefaultsKeyCatalog::geminiLiveSessionSoundsEnabled;
    sounds.playConnectedSound();
    settings.set(key, false);
    sounds.playConnectedSound();
    sounds.playEndedSound();
    settings.remove(key);
    sounds.playEndedSound();
    EXPECT_EQ(connected, 1);
    EXPECT_EQ(ended, 1);
}

TEST(SessionSounds, AreInTheProgram)
{
    for (const char* path : {":/sounds/session-connected.wav", ":/sounds/session-ended.wav"})
        EXPECT_TRUE(QFile::exists(path)) << path;
}

struct GivenPermissions : Permissions {
    bool canReadScreen() const override { return isScreenReadable; }
    bool isScreenReadable = false;
};

TEST(ScreenRecordingPermission, IsRememberedOnceGranted)
{
    Settings settings;
    GivenPermissions permissions;
    WindowPositionManager manager(settings, permissions);
    EXPECT_FALSE(manager.hasScreenRecordingPermission());
    permissions.isScreenReadable = true;
    EXPECT_TRUE(manager.hasScreenRecordingPermission());
    permissions.isScreenReadable = false;
    EXPECT_TRUE(WindowPositionManager(settings, permissions).hasScreenRecordingPermission());
}

}
