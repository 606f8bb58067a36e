#include "panels/MenuBarPanelManager.h"
#include "panels/LaunchSurface.h"
#include "projects/ProjectContext.h"
#include "support/DesktopInput.h"
#include "support/PanelStage.h"
#include "support/SamplePanel.h"

#include <QApplication>

TEST(LaunchSurface, LeadsToWhatIsMissingFirst)
{
    using Step = OnboardingStep;
    const CompanionPermissionStatus all{true, true, true, true};
    struct {
        bool isSignedIn;
        CompanionPermissionStatus permissions;
        bool hasCompletedOnboarding;
        std::optional<Step> expected;
    } const cases[] = {
        {false, all, true, Step::SignIn},
        {false, {}, false, Step::SignIn},
        {true, {false, true, true, true}, true, Step::ScreenAccess},
        {true, {true, false, false, false}, true, Step::ScreenAccess},
        {true, {true, true, false, true}, true, Step::Microphone},
        {true, {true, true, true, false}, true, Step::Microphone},
        {true, all, false, Step::FirstSession},
        {true, all, true, std::nullopt},
    };
    for (const auto& [isSignedIn, permissions, hasCompletedOnboarding, expected] : cases)
        EXPECT_EQ(launchSurfaceDecision(isSignedIn, permissions, hasCompletedOnboarding), expected);
}

TEST(CompanionPanelFrame, StandsAtTheTrayIcon)
{
    const QRect screen(0, 30, 1920, 1020); // bars above and below
    struct {
        std::optional<QRect> icon;
        QRect screen;
        int contentHeight;
        QRect expected;
    } const cases[] = {
        {QRect(1000, 2, 24, 24), screen, 400, {852, 30, 320, 400}},
        {QRect(1890, 2, 24, 26), screen, 100, {1592, 32, 320, 128}},
        {QRect(1890, 1052, 24, 26), screen, 5000, {1592, 428, 320, 620}},
        {QRect(2, 1052, 24, 26), screen, 400, {8, 648, 320, 400}},
        {std::nullopt, screen, 400, {1588, 42, 320, 400}},
        {std::nullopt, {0, 0, 330, 300}, 400, {5, 12, 320, 292}},
        {std::nullopt, {0, 0, 1920, 100}, 400, {1588, 12, 320, 128}},
    };
    for (const auto& expected : cases)
        EXPECT_EQ(companionPanelFrame(expected.icon, expected.screen, expected.contentHeight),
            expected.expected)
            << expected.contentHeight;
}

namespace {

class MenuBarPanelManagerTest : public testing::Test, protected PanelStage {
protected:
    WebPanelWindow* panel() const
    {
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* panel = dynamic_cast<WebPanelWindow*>(window)) return panel;
        return nullptr;
    }
    bool isShown() const { return panel() && panel()->isVisible(); }
    void click(const QString& element)
    {
        EXPECT_TRUE(waitForPage(panel()->host(), element));
        clickAt(panel()->pos() + pointOf(panel()->host(), element));
    }
    bool waitForTitle(const QString& title)
    {
        return waitForPage(panel()->host(),
            "document.querySelector('main h1, main header')?.textContent.includes('" + title
                + "')");
    }

    QStringList shown;
    MenuBarPanelManager manager{companionPanelServices(),
        {.showOnboarding = [this](OnboardingStep step) { shown += nameOf(step); },
            .showHistory = [this](HistoryPanelTab tab) { shown += nameOf(tab); },
            .showChallenges = [this] { shown += "challenges"; }}};
};

}

TEST_F(MenuBarPanelManagerTest, OpensPagesAndClosesByClicksElsewhere)
{
    screenCapture.setMode(ScreenCaptureApplicationVisibilityMode::ShowOnlySelectedApplications);
    notifications.quillfernShowSettingsPanel();
    ASSERT_TRUE(isShown());
    EXPECT_TRUE(waitForTitle("Settings"));
    EXPECT_EQ(
        screenCapture.mode(), ScreenCaptureApplicationVisibilityMode::HideSelectedApplications);

    // The page has told how high it wants to be.
    EXPECT_TRUE(waitUntil([&] { return panel()->panelGeometry().height() == 620; }));
    const QPoint inside = panel()->panelGeometry().center();
    Process other;
    other.start("xterm", {"-bg", "steelblue", "-geometry", "40x10+100+300", "-e", "cat"});
    ASSERT_TRUE(waitForColor({200, 350}, "steelblue"));
    clickAt(inside);
    clickAt({200, 350});
    EXPECT_TRUE(isShown()) << "a moment later";
    EXPECT_TRUE(waitUntil([&] { return !isShown(); }));

    notifications.quillfernToggleHomePanel();
    EXPECT_TRUE(waitForTitle("Quillfern"));
    EXPECT_TRUE(waitUntil([&] { return panel()->panelGeometry().height() < 620; }));
    notifications.quillfernToggleHomePanel();
    EXPECT_FALSE(isShown());
    notifications.quillfernShowSettingsPanel();
    EXPECT_TRUE(waitForTitle("Settings"));

    GeminiLiveShortcutMonitor& shortcuts = companion->shortcuts();
    shortcuts.start();
    shortcuts.beginHoldShortcutRecording();
    ASSERT_TRUE(shortcuts.isRecordingHoldShortcut());
    manager.hidePanel();
    EXPECT_FALSE(shortcuts.isRecordingHoldShortcut());
}

// A window that takes no keyboard, as an on-screen one does
TEST_F(MenuBarPanelManagerTest, StaysOpenForAnOnScreenKeyboard)
{
    notifications.quillfernShowSettingsPanel();
    ASSERT_TRUE(waitForTitle("Settings"));
    Process keyboard;
    keyboard.start("xterm",
        {"-xrm", "*overrideRedirect: true", "-bg", "steelblue", "-geometry", "40x10+100+300", "-e",
            "cat"});
    ASSERT_TRUE(waitForColor({200, 350}, "steelblue"));
    const QString field = "document.querySelector('[name=instructions]')";
    evaluate(panel()->host(), field + ".scrollIntoView()");
    click(field);
    EXPECT_TRUE(waitForPage(panel()->host(), field + " === document.activeElement"));
    clickAt({200, 350});
    const QDeadlineTimer moment(1000);
    waitUntil([&] { return moment.hasExpired(); });
    EXPECT_TRUE(isShown());
    evaluate(panel()->host(), field + ".blur()");
    EXPECT_TRUE(waitForPage(panel()->host(), "document.activeElement === document.body"));
    clickAt({300, 350});
    EXPECT_TRUE(waitUntil([&] { return !isShown(); }));
}

TEST_F(MenuBarPanelManagerTest, LeadsNobodyToTheBarOfWhoHasSignedOut)
{
    manager.showPanel();
    const QString leadsToBar = "document.querySelector('.only-focused')";
    EXPECT_TRUE(waitForPage(panel()->host(), leadsToBar));
    companion->signOut();
    EXPECT_TRUE(waitForPage(panel()->host(), "!" + leadsToBar));
}

TEST_F(MenuBarPanelManagerTest, StaysWhereItIsDragged)
{
    manager.showPanel();
    EXPECT_TRUE(waitForTitle("Quillfern"));
    EXPECT_TRUE(waitUntil([&] { return panel()->panelGeometry().height() != 380; }));
    const QPoint start = panel()->panelGeometry().topLeft();
    ASSERT_TRUE(waitUntil([&] { return panel()->host().dragOverlay().isVisible(); }));
    pressAt(start + QPoint(150, 20));
    for (const int step : {1, 2, 3}) movePointer(start + QPoint(150, 20) + step * QPoint(-100, 20));
    input({"mouseup", "1"});
    const QPoint moved = start + QPoint(-300, 60);
    EXPECT_TRUE(waitUntil([&] { return panel()->panelGeometry().topLeft() == moved; }));

    notifications.quillfernShowSettingsPanel(); // which is higher
    EXPECT_TRUE(waitUntil([&] { return panel()->panelGeometry().height() == 620; }));
    EXPECT_EQ(panel()->panelGeometry().topLeft(), moved);
}

TEST_F(MenuBarPanelManagerTest, UnappliedInstructionsStayWithTheirProject)
{
    const auto add = [&](const QString& title, const QString& instructions) {
        return companion->projects()
            .addProject({.title = title,
                .sourceType = QuillfernProjectSourceType::GuidedTemplate,
                .sourceSlug = title.toLower(),
                .context = withInstructions({}, {.text = instructions})})
            .projectID;
    };
    const auto open = [&] {
        manager.hidePanel();
        manager.showPanel();
        EXPECT_TRUE(waitForTitle("Quillfern"));
        notifications.quillfernShowSettingsPanel();
        EXPECT_TRUE(waitForTitle("Settings"));
    };
    const auto shows = [&](const QString& words) {
        return waitForPage(panel()->host(),
            "document.querySelector('[name=instructions]').value === '" + words + "'");
    };
    const auto write = [&](const QString& words) {
        evaluate(panel()->host(),
            R"((() => {
            const field = document.querySelector('[name=instructions]');
            field.value = ')"
                + words + R"(';
            field.dispatchEvent(new InputEvent('input', {bubbles: true}));
        })())");
    };
    const auto instructionsOf = [&](QUuid project) {
        return sessionInstructions(*projects().project(project)).text;
    };

    open();
    write("Be brief"); // before there is any project
    const QUuid shop = add("Shop", "Sell prints");
    open();
    EXPECT_TRUE(shows("Sell prints"));
    const QUuid blog = add("Blog", "");
    EXPECT_TRUE(shows("Be brief"));

    write("Be brief and kind");
    projects().selectProject(shop); // as a new plan would be
    EXPECT_TRUE(waitForPage(panel()->host(), "document.body.innerText.includes('Shop')"));
    EXPECT_TRUE(shows("Be brief and kind")) << "somebody may be writing";
    open();
    EXPECT_TRUE(shows("Sell prints"));
    projects().selectProject(blog);
    EXPECT_TRUE(shows("Be brief and kind"));

    const QString tooLong = QString("Be kind. ").repeated(1400);
    write(tooLong);
    EXPECT_TRUE(waitForPage(panel()->host(), "document.body.innerText.includes('Too long')"));
    evaluate(panel()->host(), "document.querySelector('.instructions .button').click()");
    EXPECT_TRUE(shows(tooLong));
    EXPECT_EQ(instructionsOf(blog), "");

    const auto leaveForShop = [&] {
        projects().selectProject(shop);
        EXPECT_TRUE(waitForPage(panel()->host(), "document.body.innerText.includes('Shop')"));
    };
    leaveForShop();
    evaluate(panel()->host(), "document.querySelector('.instructions .plain').click()"); // "Clear"
    EXPECT_TRUE(shows("Sell prints"));
    projects().selectProject(blog);
    EXPECT_TRUE(shows(""));

    write("Be kind");
    leaveForShop();
    evaluate(panel()->host(), "document.querySelector('.instructions .button').click()");
    EXPECT_TRUE(shows("Sell prints"));
    EXPECT_EQ(instructionsOf(blog), "Be kind");
    EXPECT_EQ(instructionsOf(shop), "Sell prints");

    companion->projects().deleteAllProjects();
    EXPECT_TRUE(shows(""));
    write("My PIN is 4711");
    companion->signOut();
    signIn({{"access_token", "other"}, {"refresh_token", "other"},
        {"user", {{"id", "bob"}, {"email", "bob@example.org"}}}});
    open();
    EXPECT_TRUE(shows(""));
}

TEST_F(MenuBarPanelManagerTest, LeadsToOtherPanels)
{
    manager.showPanel();
    EXPECT_TRUE(waitForTitle("Quillfern"));
    click("[...document.querySelectorAll('nav button')].find(b => "
          "b.textContent.includes('history'))");
    EXPECT_TRUE(waitUntil([&] { return shown == QStringList("projects"); }));
    EXPECT_FALSE(isShown());
    notifications.quillfernShowChallengesPanel();
    EXPECT_EQ(shown.takeLast(), "challenges");

    companion->signOut();
    notifications.quillfernShowHomePanel();
    EXPECT_FALSE(isShown());
    EXPECT_EQ(shown.takeLast(), "signIn");
}
