#include "overlays/LiveOverlays.h"
#include "support/DesktopInput.h"
#include "support/SamplePanel.h"

#include <QApplication>

TEST(LiveOverlays, ShowTheSessionAtTheEdgeOfTheScreenUntilItEnds)
{
    const QRect screen = QGuiApplication::primaryScreen()->availableGeometry();
    const QPoint inPlan = screen.topRight() + QPoint(-30, 30);
    const QPoint inGuide = screen.bottomRight() - QPoint(30, 30);
    const QColor paper("#f1f0e9");

    Settings settings;
    const QuillfernAppearanceSettings appearance(settings);
    SystemClock clock;
    WebPanelEngine engine(PAGES, [](const QUrl&) { });
    LiveSessionState session;
    LiveOverlays overlays(engine, appearance, clock);
    overlays.follow(session);
    EXPECT_FALSE(overlays.cardText());

    session.interactionPhase.set(GeminiLiveInteractionPhase::Listening);
    EXPECT_TRUE(waitUntil([&] { return colorAt(inGuide) == paper; }));
    EXPECT_NE(colorAt(inPlan), paper);

    overlays.show(GeminiQuillfernDirective{
        .titleText = "Next", .copyableText = "ls -l", .shouldShowPanel = true});
    EXPECT_EQ(overlays.cardText(), "Next\nls -l");
    overlays.show(GeminiLiveTodoPlanDirective{.plan = GeminiLiveTodoPlan{.titleText = "Site",
                                                  .tasks = {{.id = "1", .labelText = "Write"}}}});
    EXPECT_TRUE(waitUntil([&] { return colorAt(inPlan) == paper; }));
    EXPECT_TRUE(overlays.planText()->startsWith("Site\n"));

    session.interactionPhase.set(GeminiLiveInteractionPhase::Idle);
    EXPECT_TRUE(waitUntil([&] { return colorAt(inPlan) != paper && colorAt(inGuide) != paper; }));
    EXPECT_FALSE(overlays.cardText());
    EXPECT_FALSE(overlays.planText());
}
