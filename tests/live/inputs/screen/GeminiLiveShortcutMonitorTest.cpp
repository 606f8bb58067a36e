#include "live/inputs/keys/GeminiLiveShortcutMonitor.h"

#include "OpenResources.h"
#include "TestApplication.h"
#include "app/UserDefaultsKeyCatalog.h"
#include "platform/linux/Xcb.h"
#include "support/PrivateDisplay.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>
#include <xcb/xtest.h>

namespace {

enum Key {
    Tab = 23,
    LeftControl = 37,
    LeftShift = 50,
    RightShift = 62,
    LeftAlt = 64,
    CapsLock = 66,
    RightAlt = 108,
    LeftSuper = 133,
    B = 56,
    N = 57,
    A = 38,
    LeftButton = 1001, // of the mouse
    Wheel = 1004
};

// Presses real keys of the display's keyboard, and buttons of its mouse.
class Keyboard {
public:
    void press(int key) { send(key < 1000 ? XCB_KEY_PRESS : XCB_BUTTON_PRESS, key % 1000); }
    void release(int key) { send(key < 1000 ? XCB_KEY_RELEASE : XCB_BUTTON_RELEASE, key % 1000); }
    // A positive key is pressed, a negative one released.
    void type(const std::vector<int>& keys)
    {
        for (const int key : keys) key > 0 ? press(key) : release(-key);
    }

private:
    void send(uint8_t type, int key)
    {
        xcb_connection_t* const x = m_connection.get();
        xcb_test_fake_input(x, type, uint8_t(key), XCB_CURRENT_TIME, 0, 0, 0, 0);
        free(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
    }

    XcbConnection m_connection = openXcbConnection();
};

class ShortcutMonitor : public testing::Test {
protected:
    ShortcutMonitor()
    {
        monitor.nextStepShortcutPublisher = [this] { log += "step "; };
        monitor.nextCardShortcutPublisher = [this] { log += "card "; };
        monitor.geminiLivePushToTalkPublisher = [this](ShortcutTransition transition) {
            static const std::map<ShortcutTransition, QString> names{
                {ShortcutTransition::Pressed, "talk "}, {ShortcutTransition::Released, "quiet "},
                {ShortcutTransition::Tapped, "tap "}};
            log += names.at(transition);
        };
    }

    // What the keys caused. They must be up in the end: another shortcut marks the place up to
    // which all has arrived.
    QString after(const std::vector<int>& keys)
    {
        log.clear();
        keyboard.type(keys);
        keyboard.type({LeftControl, LeftAlt, LeftSuper, B, -B, -LeftSuper, -LeftAlt, -LeftControl});
        if (!waitUntil([this] { return log.endsWith("step "); })) return "nothing arrives";
        return log.chopped(5).trimmed();
    }

    PrivateDisplay display;
    Settings settings;
    GeminiLiveShortcutMonitor monitor{settings};
    Keyboard keyboard;
    QString log;
};

TEST_F(ShortcutMonitor, FollowsTheKeysWhileAnotherApplicationHasThem)
{
    TestApplication editor;
    editor.run("window Editor 0 0 300 200 ff00ff00");
    editor.run("focus");
    monitor.start();
    monitor.start();

    const struct {
        const char* what;
        std::vector<int> keys;
        const char* events;
    } cases[] = {
        {"Alt first", {LeftAlt, LeftShift, -LeftShift, -LeftAlt}, "talk quiet tap"},
        {"Shift first, which makes Alt mean Meta", {LeftShift, LeftAlt, -LeftShift, -LeftAlt},
            "talk quiet tap"},
        {"back through the windows, and further without Shift",
            {LeftAlt, LeftShift, Tab, -Tab, -LeftShift, Tab, -Tab, -LeftAlt}, "talk quiet"},
        {"forwards through the windows, and back once",
            {LeftAlt, Tab, -Tab, LeftShift, -LeftShift, -LeftAlt}, "talk quiet"},
        {"keys of both sides",
            {RightShift, LeftAlt, LeftShift, -RightShift, RightAlt, -LeftAlt, -LeftShift,
                -RightAlt},
            "talk quiet tap"},
        {"one modifier too many", {LeftAlt, LeftShift, LeftSuper, -LeftSuper, -LeftShift, -LeftAlt},
            "talk quiet talk quiet"},
        {"letters and Caps Lock don't matter",
            {CapsLock, -CapsLock, LeftAlt, LeftShift, A, -A, -LeftAlt, -LeftShift, CapsLock,
                -CapsLock},
            "talk quiet"},
        {"another caret in an editor",
            {LeftAlt, LeftShift, LeftButton, -LeftButton, -LeftShift, -LeftAlt}, "talk quiet"},
        {"the wheel", {LeftAlt, LeftShift, Wheel, -Wheel, -LeftShift, -LeftAlt}, "talk quiet"},
        {"in the middle of a drag",
            {LeftButton, LeftAlt, LeftShift, -LeftButton, -LeftShift, -LeftAlt}, "talk quiet"},
        {"between two clicks",
            {LeftButton, -LeftButton, LeftAlt, LeftShift, -LeftShift, -LeftAlt, LeftButton,
                -LeftButton},
            "talk quiet tap"},
        {"a modifier alone", {LeftShift, A, -A, -LeftShift}, ""},
        {"step and card, once for each press",
            {LeftControl, LeftAlt, LeftSuper, B, N, -N, N, -N, -B, -LeftControl, LeftControl,
                -LeftSuper, -LeftAlt, -LeftControl},
            "step card card"},
        {"Shift breaks a step",
            {LeftControl, LeftSuper, LeftShift, LeftAlt, B, -B, -LeftAlt, -LeftShift, -LeftSuper,
                -LeftControl},
            ""},
        {"the letter first",
            {B, LeftControl, LeftAlt, LeftSuper, -B, -LeftSuper, -LeftAlt, -LeftControl}, ""},
    };
    for (const auto& [what, keys, events] : cases) EXPECT_EQ(after(keys), events) << what;
    editor.run("keys");
    after({LeftAlt, A, -A, -LeftAlt});
    EXPECT_TRUE(editor.run("keys").startsWith("64 38 ")); // it got what was typed
}

TEST_F(ShortcutMonitor, SeesTheKeysThatAnotherApplicationGrabs)
{
    const XcbConnection game = openXcbConnection();
    free(xcb_grab_keyboard_reply(game.get(),
        xcb_grab_keyboard(game.get(), false, rootWindow(game.get()), XCB_CURRENT_TIME,
            XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC),
        nullptr));
    keyboard.press(LeftShift); // held before the start
    monitor.start();
    keyboard.press(LeftAlt);
    EXPECT_TRUE(waitUntil([this] { return monitor.isGeminiLivePushToTalkPressed(); }));
    monitor.stop();
    EXPECT_EQ(log, "talk "); // a stop is no release
    EXPECT_FALSE(monitor.isGeminiLivePushToTalkPressed());
}

TEST_F(ShortcutMonitor, DefaultChordIsNotTheOneThatSwitchesLayouts)
{
    const auto setOptions = [](const char* options) {
        ASSERT_EQ(QProcess::execute("setxkbmap", {"us,gr", "-option", "", "-option", options}), 0);
    };
    const std::vector<int> altShift = {LeftAlt, LeftShift, -LeftShift, -LeftAlt};
    setOptions("grp:alt_shift_toggle");
    monitor.start();
    EXPECT_EQ(monitor.holdShortcut().displayText(), "Control + Super");
    EXPECT_EQ(after(altShift), "");
    EXPECT_EQ(after({LeftControl, LeftSuper, -LeftSuper, -LeftControl}), "talk quiet tap");

    for (const auto& [options, expected] : {std::pair{"grp:caps_toggle", "talk quiet tap"},
             {"compose:menu,grp:lalt_lshift_toggle", ""}}) {
        setOptions(options);
        EXPECT_EQ(after(altShift), expected) << options;
    }

    monitor.setHoldShortcut(GeminiLiveHoldShortcut::defaultShortcut());
    EXPECT_EQ(after(altShift), "talk quiet tap") << "the user's own choice";
    monitor.setHoldShortcut({});
    EXPECT_EQ(after(altShift), "");
    setOptions("");
    EXPECT_EQ(after(altShift), "talk quiet tap") << "going back to the default was no choice";
}

// GNOME has a setting of its own for that.
TEST_F(ShortcutMonitor, DefaultChordIsNotTheOneThatGnomeSwitchesLayoutsBy)
{
    const QTemporaryDir folder;
    const QByteArray path = qgetenv("PATH");
    const auto setBack = qScopeGuard([&] {
        qputenv("PATH", path);
        qunsetenv("XDG_CURRENT_DESKTOP");
    });
    qputenv("PATH", folder.path().toUtf8() + ':' + path);
    qputenv("XDG_CURRENT_DESKTOP", "ubuntu:GNOME");
    for (const auto& [keys, chord] :
        {std::pair("['<Super>space', '<Alt>Shift_L']", "Control + Super"),
            {"['<Shift>Alt_L']", "Control + Super"}, {"['<Super>space']", "Alt + Shift"},
            {"['<Alt><Shift>space']", "Alt + Shift"}}) {
        QFile gsettings(folder.filePath("gsettings"));
        ASSERT_TRUE(gsettings.open(QIODevice::WriteOnly));
        gsettings.write(QByteArray("#!/bin/sh\necho \"") + keys + "\"\n");
        gsettings.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        gsettings.close();
        monitor.stop();
        monitor.start();
        EXPECT_EQ(monitor.holdShortcut().displayText(), chord) << keys;
    }
}

TEST_F(ShortcutMonitor, FollowsTheLayoutAndKeepsAltGrApart)
{
    monitor.start();
    for (const char* layout : {"de", "us,de"}) {
        ASSERT_EQ(QProcess::execute("setxkbmap", {layout}), 0);
        EXPECT_EQ(after({RightAlt, LeftShift, -LeftShift, -RightAlt}), "") << layout;
        EXPECT_EQ(after({LeftAlt, LeftShift, -LeftShift, -LeftAlt}), "talk quiet tap") << layout;
    }
    ASSERT_EQ(QProcess::execute("setxkbmap", {"us", "-option", "ctrl:swap_lalt_lctl"}), 0);
    log.clear();
    keyboard.type({LeftControl, LeftShift, -LeftShift, -LeftControl});
    EXPECT_TRUE(waitUntil([this] { return log == "talk quiet tap "; }));
}

TEST_F(ShortcutMonitor, RecordsTheLargestChordOfModifiers)
{
    monitor.beginHoldShortcutRecording();
    EXPECT_EQ(monitor.holdShortcutRecordingErrorText(),
        "Grant Accessibility to record background shortcuts.");
    EXPECT_FALSE(monitor.isRecordingHoldShortcut());

    monitor.start();
    monitor.beginHoldShortcutRecording();
    const auto hint = QString("Keep holding at least two modifier keys.");
    const struct {
        int key;
        std::optional<QString> preview;
        std::optional<QString> error;
    } steps[] = {
        {A, {}, "Use two or more modifier keys only."},
        {LeftControl, {}, hint},
        {LeftAlt, "Control + Alt", {}},
        {LeftShift, "Control + Alt + Shift", {}},
        {-LeftShift, "Control + Alt + Shift", {}},
        {-LeftAlt, "Control + Alt + Shift", hint},
    };
    for (const auto& [key, preview, error] : steps) {
        keyboard.type({key});
        EXPECT_TRUE(waitUntil([&] {
            return monitor.holdShortcutRecordingPreviewText() == preview
                && monitor.holdShortcutRecordingErrorText() == error;
        })) << key;
    }
    keyboard.release(LeftControl);
    EXPECT_TRUE(waitUntil([this] { return !monitor.isRecordingHoldShortcut(); }));
    EXPECT_EQ(
        monitor.holdShortcut().modifierRawValues(), QStringList({"control", "option", "shift"}));
    EXPECT_EQ(GeminiLiveShortcutMonitor(settings).holdShortcut(), monitor.holdShortcut());
    EXPECT_EQ(log, ""); // nothing else happens meanwhile
}

TEST_F(ShortcutMonitor, LeavesNothingBehindAndOutlivesItsDisplay)
{
    monitor.start();
    monitor.stop();
    QCoreApplication::processEvents();
    const auto before = openResources();
    for (int round = 0; round < 100; ++round) {
        monitor.start();
        if (round % 3) monitor.stop();
        if (round % 2) keyboard.type({LeftShift, LeftAlt, -LeftAlt, -LeftShift});
        if (round % 5 == 0) QCoreApplication::processEvents();
        monitor.stop();
    }
    EXPECT_EQ(openResources(), before);

    monitor.start();
    keyboard.type({LeftShift, LeftAlt});
    EXPECT_TRUE(waitUntil([this] { return monitor.isGeminiLivePushToTalkPressed(); }));
    log.clear();
    display.endServer();
    EXPECT_TRUE(waitUntil([this] { return !monitor.isPushToTalkAvailable(); }));
    EXPECT_EQ(log, "quiet "); // or the microphone would stay open
    qputenv("DISPLAY", ":60000"); // the number of the ended one may be another's by now
    monitor.start();
    EXPECT_FALSE(monitor.isPushToTalkAvailable());

    const PrivateDisplay next;
    monitor.start();
    EXPECT_TRUE(monitor.isPushToTalkAvailable());
}

TEST(GeminiLiveHoldShortcut, StoredChordsThatCannotServeGiveTheDefault)
{
    const struct {
        const char* stored;
        const char* shown;
    } cases[] = {{R"({"modifiers":["shift","command","control"]})", "Shift + Super + Control"},
        {R"({"modifiers":["shift"]})", "Alt + Shift"},
        {R"({"modifiers":["shift","hyper"]})", "Alt + Shift"}, {R"({})", "Alt + Shift"}};
    for (const auto& [stored, shown] : cases) {
        Settings settings;
        settings.set(UserDefaultsKeyCatalog::geminiLiveHoldShortcut, Json::parse(stored));
        GeminiLiveShortcutMonitor monitor(settings);
        EXPECT_EQ(monitor.holdShortcut().displayText(), shown);
        monitor.setHoldShortcut({});
        EXPECT_EQ(GeminiLiveShortcutMonitor(settings).holdShortcut().displayText(), "Alt + Shift");
    }
}

}
