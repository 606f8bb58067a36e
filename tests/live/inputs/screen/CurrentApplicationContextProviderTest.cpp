#include "live/inputs/screen/CurrentApplicationContextProvider.h"

#include "TestApplication.h"
#include "VisibilityFixture.h"
#include "support/RunTask.h"

namespace {

struct FixedPermissions : Permissions {
    bool canWatchKeys() const override { return isGranted; }
    bool isGranted = true;
};

class ApplicationContext : public VisibilityFixture {
protected:
    ApplicationContext() : VisibilityFixture(PrivateDisplay::WindowManager::Openbox) { }

    QStringList linesOf(const std::optional<SharedScreen>& screen)
    {
        return provider.currentApplicationContextText(screen).value_or("nothing").split('\n');
    }
    // The window manager raises a new window in its own time.
    bool isSoon(const QString& line)
    {
        return waitUntil([&] { return linesOf(wholeScreen).contains(line); });
    }

    const SharedScreen wholeScreen = {.name = "HDMI-1", .frame = {0, 0, 1280, 800}};
    const SharedScreen otherScreen = {.name = "eDP-1", .frame = {1280, -300, 1920, 1080}};
    FixedPermissions permissions;
    CurrentApplicationContextProvider provider{visibility, installed, permissions};
    TestApplication application;
};

TEST_F(ApplicationContext, DescribesTheFrontWindow)
{
    EXPECT_EQ(provider.currentApplicationContextText(wholeScreen), std::nullopt);
    application.run("window Editor 100 100 300 200 ff00ff00");
    ASSERT_TRUE(isSoon("Foreground app: Editor"));
    application.run("title  Letter \t to\vAda " + QByteArray(200, 'x'));

    const QString rule =
        "App identity rule: use native foreground app and focused window metadata for app "
        "identity. Do not rename the app to another product from visual similarity alone.";
    QStringList lines = {"Shared display: HDMI-1", "Foreground app: Editor", "Bundle ID: Editor",
        "Focused window: Letter to Ada " + QString(166, 'x'),
        "Focused window is on shared display: true", "Accessibility context: granted", rule,
        "Confidence: high"};
    EXPECT_EQ(linesOf(wholeScreen), lines);

    lines[0] = "Shared display: eDP-1";
    lines[4] = "Focused window is on shared display: false";
    lines[7] = "Confidence: medium";
    EXPECT_EQ(linesOf(otherScreen), lines);

    permissions.isGranted = false;
    EXPECT_EQ(linesOf(std::nullopt),
        QStringList({"Shared display: unknown", "Foreground app: Editor", "Bundle ID: Editor",
            "Focused window: unavailable", "Focused window is on shared display: unknown",
            "Accessibility context: not granted", rule, "Confidence: medium"}));
}

TEST_F(ApplicationContext, TellsNothingOfAHiddenApplication)
{
    application.run("window Secret 100 100 300 200 ff00ff00");
    application.run("title Diary");
    ASSERT_TRUE(isSoon("Focused window: Diary"));
    visibility.addApplication("Secret");
    EXPECT_EQ(linesOf(wholeScreen),
        QStringList(
            {"Shared display: HDMI-1", "Foreground app: hidden by screen visibility settings",
                "Bundle ID: hidden by screen visibility settings",
                "Focused window: hidden by screen visibility settings",
                "Focused window is on shared display: unknown",
                "Accessibility context: hidden by screen visibility settings",
                "Application metadata privacy: foreground app and focused window metadata are "
                "intentionally hidden by the user's screen visibility settings.",
                "Confidence: low"}));
}

TEST_F(ApplicationContext, TellsNothingOfAWindowThatIsPutAway)
{
    application.run("window Notes 100 100 300 200 ff00ff00");
    ASSERT_TRUE(isSoon("Foreground app: Notes"));
    application.run("state 3"); // still mapped
    EXPECT_EQ(provider.currentApplicationContextText(wholeScreen), std::nullopt);
    application.run("state 1");
    EXPECT_TRUE(isSoon("Foreground app: Notes"));
}

TEST_F(ApplicationContext, NamesToolsThatAreEasilyConfused)
{
    application.run("window Terminal 100 100 300 200 ff00ff00");
    const QString hint = "Codex model note: in Codex CLI, /model chooses the active model and "
                         "/status verifies it.";
    application.run("title CODEX in ~/work");
    EXPECT_TRUE(isSoon(hint));
    application.run("title Codex or Copilot?");
    EXPECT_FALSE(linesOf(wholeScreen).contains(hint));
}

}
