#include "panels/Panel.h"
#include "panels/PanelPlacement.h"
#include "support/DesktopInput.h"
#include "support/SamplePanel.h"
#include "webpanel/WholePixels.h"

#include <gtest/gtest.h>

TEST(PanelPlacement, KeepsPanelsOnTheScreen)
{
    const QRect screen(100, 30, 1000, 700);
    EXPECT_EQ(centeredIn(screen, {400, 300}), QRect(400, 230, 400, 300));
    EXPECT_EQ(centeredIn(screen, {400, 900}), QRect(400, 30, 400, 700));
    EXPECT_EQ(movedInto(screen, {900, 600, 400, 300}), QRect(700, 430, 400, 300));
    EXPECT_EQ(movedInto(screen, {0, 0, 400, 300}), QRect(100, 30, 400, 300));
    EXPECT_EQ(movedInto(screen, {500, 500, 400, 900}), QRect(500, 30, 400, 900));
}

TEST(WholePixels, AreAtMostThreePointsAway)
{
    const struct {
        int points;
        double scale;
        int up, down;
    } cases[] = {{381, 1, 381, 381}, {381, 2, 381, 381}, {381, 1.5, 382, 380},
        {381, 1.25, 384, 380}, {380, 1.75, 380, 380}, {381, 4 / 3.0, 381, 381},
        {383, 1.1, 383, 380}};
    for (const auto& [points, scale, up, down] : cases) {
        EXPECT_EQ(wholePixels(points, scale), up) << points << " at " << scale;
        EXPECT_EQ(wholePixels(points, scale, Rounding::Down), down) << points << " at " << scale;
    }
}

TEST(Panel, IsBuiltShownHiddenAndForgotten)
{
    SampleController sample;
    WebPanelEngine engine(PAGES, [](const QUrl&) { });
    Panel panel(engine, "sample", sample.page);
    EXPECT_FALSE(panel.isVisible());

    const QRect place(200, 100, 400, 300);
    panel.show(place);
    EXPECT_TRUE(panel.isVisible());
    EXPECT_TRUE(waitUntil([&] { return panel.window()->isActiveWindow(); }));
    EXPECT_TRUE(waitUntil([&] { return panel.geometry() == place; }));
    EXPECT_TRUE(waitForPage(panel.window()->host(), "document.querySelector('main')"));

    const QPointer<QWidget> window = panel.window();
    panel.hide();
    EXPECT_FALSE(panel.isVisible());
    panel.show(place);
    EXPECT_EQ(panel.window(), window);
    // As the page's own close button does, in the middle of a call from its host.
    sample.page.on("close", [&](const Json&) { panel.close(); });
    evaluate(panel.window()->host(),
        "window.webkit.messageHandlers.quillfern.postMessage({type: 'close'}), 1");
    EXPECT_TRUE(waitUntil([&] { return !window; }));
    EXPECT_FALSE(panel.isVisible());
    sample.appearance.setMode(QuillfernAppearanceMode::VitesseDarkSoft); // finds no window
}

TEST(Panel, MovesWhollyOntoAnotherScreenWhenItsOwnGoes)
{
    SampleController sample;
    WebPanelEngine engine(PAGES, [](const QUrl&) { });
    Panel panel(engine, "sample", sample.page);
    TwoScreens desktop;
    panel.show({560, 100, 400, 300});
    ASSERT_TRUE(waitUntil([&] { return panel.geometry().left() == 560; }));
    desktop.unplugRight();
    EXPECT_TRUE(waitUntil([&] { return panel.geometry() == QRect(240, 100, 400, 300); }));
}

// On a screen of 1280 x 800
TEST(Panel, OpensAtTheLeftEdgeWhereNeitherItNorTheSmallBarHasRoomBesideTheOther)
{
    SampleController sample;
    WebPanelEngine engine(PAGES, [](const QUrl&) { });
    Panel panel(engine, "sample", sample.page);
    const QRect smallBar(472, 376, 336, 48), openCard(362, 200, 556, 400);
    const struct {
        QRect bar, wanted, shown;
    } cases[] = {
        {smallBar, {340, 0, 600, 800}, {0, 0, 600, 800}},
        {openCard, {340, 0, 600, 800}, {0, 0, 600, 800}},
        {smallBar, {340, 80, 600, 640}, {340, 80, 600, 640}}, // the bar goes below it
        {openCard, {340, 80, 600, 640}, {340, 80, 600, 640}}, // and folds before
        {{}, {340, 0, 600, 800}, {340, 0, 600, 800}},
    };
    for (const auto& [bar, wanted, shown] : cases) {
        engine.places().bar = bar;
        panel.show(wanted);
        EXPECT_TRUE(waitUntil([&] { return panel.geometry() == shown; }))
            << testing::PrintToString(bar);
    }
}
