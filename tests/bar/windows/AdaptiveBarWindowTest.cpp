#include "bar/windows/AdaptiveBarDisplays.h"
#include "support/AdaptiveBarWindowStage.h"
#include "support/DesktopInput.h"
#include "support/SamplePanel.h"
#include "support/ShownPanel.h"

#include <QApplication>
#include <QTemporaryFile>
#include <QUrlQuery>

namespace {

// The bar over an editor that has the keyboard. There is no compositor, so panels have no rim.
class AdaptiveBarWindowTest : public testing::Test, protected AdaptiveBarWindowStage {
protected:
    AdaptiveBarWindowTest()
    {
        EXPECT_TRUE(written.open());
        editor.start("xterm",
            {"-bg", "steelblue", "-maximized", "-e", "sh", "-c", "cat >" + written.fileName()});
        EXPECT_TRUE(waitForColor({20, 700}, "steelblue"));
        clickAt({20, 700});

        screens = connectedBarScreens();
        bar.change([this](AdaptiveBarState& state) {
            state.position.screenID = screens.front().number;
            reveal(state);
        });
        EXPECT_TRUE(
            waitForPage(shownPanel("adaptive-bar").host(), "document.querySelector('.panel')"));
    }

    static WebPanelWindow& card() { return shownPanel("adaptive-bar"); }
    static WebPanelWindow& strip() { return shownPanel("adaptive-bar-menu"); }

    static void click(WebPanelWindow& panel, const QString& element)
    {
        EXPECT_TRUE(waitForPage(panel.host(), element));
        clickAt(panel.pos() + pointOf(panel.host(), element));
    }

    void startSession()
    {
        session->start();
        run();
        bar.change(presentSessionStartCard, std::nullopt);
        EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('.chip')"));
    }
    QByteArray textBelow()
    {
        written.seek(0);
        return written.readAll();
    }

    QTemporaryFile written;
    Process editor;
};

}

TEST_F(AdaptiveBarWindowTest, TheEditorBelowLosesNoKey)
{
    startSession();
    input({"type", "one "});
    click(card(), "document.querySelector('.chip')");
    input({"type", "two "});
    EXPECT_TRUE(waitUntil([this] { return shown().plan.pendingQuickActionLabelText.has_value(); }));
    click(strip(), "document.querySelector('[role=tab]:nth-child(2)')");
    input({"type", "three "});
    EXPECT_TRUE(waitUntil(
        [this] { return shown().content.selectedSurface == AdaptiveBarSurfaceTab::Plan; }));

    click(card(), "document.querySelector('textarea')");
    input({"type", "to the model"});
    input({"key", "Return", "Escape"});
    EXPECT_TRUE(waitUntil([this] { return client->texts.back().contains("to the model"); }));
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    input({"type", "four"});
    input({"key", "Return"});
    EXPECT_TRUE(waitUntil([this] { return textBelow() == "one two three four\n"; }))
        << textBelow().constData();
}

TEST_F(AdaptiveBarWindowTest, WhoHasNoMouseUsesItByTheTabKeyAndLeavesItByEscape)
{
    startSession();
    windows.takeKeyboard();
    ASSERT_TRUE(waitUntil([] { return card().isActiveWindow(); }));
    ASSERT_TRUE(waitForPage(card().host(), "document.activeElement.matches('button')"));
    evaluate(card().host(), "document.activeElement.blur()"); // as when a new card takes its place
    input({"key", "shift+Tab"}); // from the card's first control to the strip's last one
    ASSERT_TRUE(waitUntil([] { return strip().isActiveWindow(); }));
    EXPECT_TRUE(waitForPage(strip().host(), "document.activeElement.matches('button')"));
    input({"key", "shift+Tab"});
    input({"key", "shift+Tab"});
    EXPECT_TRUE(waitForPage(strip().host(), "document.activeElement.matches('[role=tab]')"));
    input({"key", "shift+Tab"}); // to the button that closes the bar or ends the session
    ASSERT_TRUE(waitUntil([] { return !strip().isActiveWindow() && qApp->activeWindow(); }));
    input({"key", "Return"});
    // The strip and the buttons make room for the question.
    ASSERT_TRUE(waitUntil([] { return card().isActiveWindow() && !strip().isVisible(); }));
    EXPECT_TRUE(waitForPage(card().host(), "document.activeElement.matches('[data-safe]')"));
    input({"key", "Escape"});
    EXPECT_TRUE(waitUntil([] { return strip().isVisible(); }));
    EXPECT_TRUE(card().isActiveWindow());
    input({"key", "Escape"});
    EXPECT_TRUE(waitUntil([] { return !qApp->activeWindow(); }));
    input({"type", "one\n"});
    EXPECT_TRUE(waitUntil([this] { return textBelow() == "one\n"; }));
}

TEST_F(AdaptiveBarWindowTest, GetsNoKeyboardFromAWindowThatCloses)
{
    QWidget other;
    other.show();
    other.activateWindow();
    ASSERT_TRUE(waitUntil([&] { return other.isActiveWindow(); }));
    bar.change(hideAndReset);
    bar.change(reveal);
    EXPECT_TRUE(waitUntil([] { return card().isVisible(); }));
    other.close();
    EXPECT_TRUE(waitUntil([this] {
        input({"type", "x\n"});
        return textBelow().contains('x');
    }));
}

TEST_F(AdaptiveBarWindowTest, FollowsThePointerSnapsAndKeepsItsPlace)
{
    startSession();
    // Its page tells by what it can be held.
    ASSERT_TRUE(waitUntil([] { return strip().host().dragOverlay().isVisible(); }));
    const QPoint start = strip().panelGeometry().topLeft();
    const QPoint held = start + QPoint(3, 3);
    pressAt(held);
    for (const QPoint offset : {QPoint(-60, 40), QPoint(-200, 300), QPoint(500, 560)}) {
        movePointer(held + offset);
        EXPECT_TRUE(waitUntil([&] {
            return strip().panelGeometry().topLeft() == start + offset
                && card().panelGeometry().topLeft() == start + offset + QPoint(0, 54);
        }));
    }
    input({"mouseup", "1"});

    const QRect screen = screens.front().visibleFrame.toRect();
    EXPECT_TRUE(waitUntil([&] {
        return card().panelGeometry().bottomRight() == screen.bottomRight() - QPoint(44, 8);
    }));
    AdaptiveBarPositionModel next;
    restoreSavedBarPosition(next, settings, screens);
    EXPECT_EQ(next.normalizedPosition, shown().position.normalizedPosition);
    EXPECT_TRUE(shown().hasUserPlacedPanel);

    // Moved while nobody sees it, it appears at its new place.
    bar.change(hideAndReset);
    bar.updatePositionFromWindowFrame(anchorPlaces(screen)[0], screens.front());
    bar.change(reveal);
    ASSERT_TRUE(waitUntil([] { return card().isVisible(); }));
    EXPECT_TRUE(waitForColor({12, 30}, "#f1f0e9"));
    EXPECT_TRUE(waitForColor(screen.bottomRight() - QPoint(50, 14), "steelblue"));
}

TEST_F(AdaptiveBarWindowTest, TheFoldedBarOpensByAClickAndMovesByADrag)
{
    click(card(), "document.querySelector('.fold')");
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().size() == QSize(48, 48); }));
    const QPoint start = card().panelGeometry().topLeft();
    const QPoint held = card().panelGeometry().center();
    pressAt(held);
    movePointer(held + QPoint(150, 200));
    EXPECT_TRUE(
        waitUntil([&] { return card().panelGeometry().topLeft() == start + QPoint(150, 200); }));
    // After Escape the rest of the drag does nothing.
    input({"key", "Escape"});
    EXPECT_TRUE(waitUntil([this] { return !shown().content.isDragging; }));
    movePointer(held);
    input({"mouseup", "1"});
    EXPECT_TRUE(shown().content.isMinimizedTextCollapsed);
    EXPECT_EQ(card().panelGeometry().topLeft(), start + QPoint(150, 200));

    clickAt(card().panelGeometry().center());
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().width() == 300; }));
}

TEST_F(AdaptiveBarWindowTest, TheSmallBarMovesByItsWordsAndItsMenuClosesLikeAnyOther)
{
    const QString start = "document.querySelector('.button.grow')";
    const QString more = "document.querySelector('[aria-haspopup=menu]')";
    ASSERT_TRUE(waitForPage(card().host(), more));
    const QPoint held = card().pos() + pointOf(card().host(), start);
    pressAt(held);
    movePointer(held + QPoint(0, 40));
    const int bottom = screens.front().visibleFrame.toRect().bottom();
    movePointer({held.x(), bottom - 30});
    input({"mouseup", "1"});
    ASSERT_TRUE(waitUntil([&] { return card().panelGeometry().bottom() == bottom - 8; }));
    EXPECT_FALSE(session->state().isActive());

    const auto placeOfMore = [&] { return card().pos() + pointOf(card().host(), more); };
    const QPoint clicked = placeOfMore();
    for (const bool isByKey : {true, false}) {
        clickAt(clicked);
        ASSERT_TRUE(waitForPage(card().host(), "document.querySelector('[role=menu]')"));
        EXPECT_TRUE(waitUntil([&] { return placeOfMore() == clicked; }));
        EXPECT_TRUE(waitUntil([] { return card().isActiveWindow(); }));
        isByKey ? input({"key", "Escape"}) : clickAt({20, 700});
        EXPECT_TRUE(waitForPage(card().host(), "!document.querySelector('[role=menu]')"));
        EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    }
    input({"type", "one\n"});
    EXPECT_TRUE(waitUntil([this] { return textBelow() == "one\n"; }));
}

TEST_F(AdaptiveBarWindowTest, OpensBelowAPanelThatLiesOverIt)
{
    QWidget panel(nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
    panel.setStyleSheet("background: firebrick");
    panel.setGeometry(card().panelGeometry().adjusted(20, -40, -20, 200));
    panel.show();
    ASSERT_TRUE(waitForColor(card().panelGeometry().center(), "firebrick"));

    startSession();
    const QRect opened = strip().panelGeometry();
    EXPECT_TRUE(waitForColor(opened.topLeft() + QPoint(5, 5), "#f1f0e9"));
    EXPECT_TRUE(waitForColor(opened.center(), "firebrick"));
}

TEST_F(AdaptiveBarWindowTest, MovesToAnotherScreenWhenItsOwnGoes)
{
    TwoScreens desktop;
    startSession();
    const auto numbered = connectedBarScreens();
    bar.updatePositionFromWindowFrame({960, 400}, numbered.back());
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().left() >= 640; }));

    desktop.unplugRight();
    EXPECT_TRUE(waitUntil([] {
        return QRect(0, 0, 640, 800).contains(card().panelGeometry())
            && QRect(0, 0, 640, 800).contains(strip().panelGeometry());
    }));
}

TEST_F(AdaptiveBarWindowTest, APanelIsPaintedAtEachMomentBetweenCardAndSmallBar)
{
    bar.updatePositionFromWindowFrame(anchorPlaces(screens.front().visibleFrame)[7], screens[0]);
    startSession();
    ASSERT_TRUE(waitUntil([] { return strip().isVisible(); }));
    // Lies in every form of the bar, and nothing is written there.
    const QPoint inPanel = card().panelGeometry().bottomLeft() + QPoint(160, -4);
    ASSERT_TRUE(waitForColor(inPanel, "#f1f0e9"));

    for (const bool isOpening : {false, true}) {
        isOpening ? bar.change(expand) : bar.minimize();
        const int width = isOpening ? 520 : 360;
        const auto isDone = [width] {
            return card().panelGeometry().width() == width
                && evaluate(card().host(), "innerWidth").toInt() == width;
        };
        EXPECT_TRUE(waitUntil([&] {
            EXPECT_EQ(colorAt(inPanel), QColor("#f1f0e9"));
            return isDone();
        }));
    }
}

// Runs under each window manager that is installed.
TEST_F(AdaptiveBarWindowTest, CanBeSeenAndLeavesTheKeyboardOnEveryDesktop)
{
    const auto canBeSeen = [](QRect panel) {
        return waitForColor(panel.bottomLeft() + QPoint(14, -3), "#f1f0e9");
    };
    const auto goesBelow = [this](const char* text) {
        input({"type", QString(text) + "\n"});
        return waitUntil([&] { return textBelow().endsWith(QByteArray(text) + "\n"); });
    };
    EXPECT_TRUE(canBeSeen(card().panelGeometry()));
    startSession();
    const QRect sideControls(card().panelGeometry().topRight() + QPoint(9, 0), QSize(28, 48));
    const auto allCanBeSeen = [&] {
        return canBeSeen(card().panelGeometry()) && canBeSeen(strip().panelGeometry())
            && canBeSeen(sideControls);
    };
    clickAt({20, 700});
    EXPECT_TRUE(goesBelow("one"));
    EXPECT_TRUE(allCanBeSeen());

    click(strip(), "document.querySelector('[role=tab]:nth-child(2)')");
    EXPECT_TRUE(waitUntil(
        [this] { return shown().content.selectedSurface == AdaptiveBarSurfaceTab::Plan; }));
    EXPECT_TRUE(goesBelow("two"));
    click(card(), "document.querySelector('textarea')");
    EXPECT_TRUE(waitUntil([] { return card().isActiveWindow(); }));
    input({"type", "to the model"});
    input({"key", "Return"});
    EXPECT_TRUE(waitUntil([this] { return client->lastText().contains("to the model"); }));
    input({"key", "Escape"});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    EXPECT_TRUE(goesBelow("three"));
    EXPECT_TRUE(allCanBeSeen());

    for (const char* change : {"full screen", "window"}) {
        input({"key", "alt+Return"}); // is the editor's own for this
        EXPECT_TRUE(allCanBeSeen()) << change;
        EXPECT_TRUE(goesBelow(change));
    }

    clickAt(sideControls.topLeft() + QPoint(14, 12));
    EXPECT_TRUE(waitUntil([] { return !strip().isVisible(); }));
    click(card(), "document.querySelector('.fold')");
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().size() == QSize(48, 48); }));
    EXPECT_TRUE(canBeSeen(card().panelGeometry()));
    EXPECT_TRUE(goesBelow("four"));
    EXPECT_EQ(textBelow(), "one\ntwo\nthree\nfull screen\nwindow\nfour\n");
}

TEST_F(AdaptiveBarWindowTest, ItsWindowsStayTogetherOnTheWayToAnotherScreen)
{
    const TwoScreens desktop;
    // In pixels, as everybody sees them
    const auto placeOf = [](const QWidget& window) {
        QProcess xdotool;
        xdotool.start("xdotool", {"getwindowgeometry", "--shell", QString::number(window.winId())});
        xdotool.waitForFinished();
        const QString answer = xdotool.readAll();
        const auto number = [&](const QString& name) {
            return answer.section("\n" + name + "=", 1).section('\n', 0, 0).toInt();
        };
        return QPoint(number("X"), number("Y"));
    };
    const QWidget* sideControls = nullptr;
    for (const QWidget* window : QApplication::topLevelWidgets())
        if (dynamic_cast<const AdaptiveBarSideControls*>(window)) sideControls = window;
    ASSERT_TRUE(sideControls);
    // From the middle of the whole screen to that of its left half
    ASSERT_TRUE(waitUntil([&] { return placeOf(*sideControls).x() < 600; }));
    const QPoint start = placeOf(card());
    const QPoint apart = placeOf(*sideControls) - start;
    const QPoint held = start + QPoint(60, 4);
    pressAt(held);
    // Some pixels remain where the scale is no whole number, and on the way of a step.
    const auto isNear = [](QPoint place, QPoint other) {
        return (place - other).manhattanLength() <= 8;
    };
    for (int x = 8; x < 600; x += 8) {
        movePointer(held + QPoint(x, 200));
        ASSERT_TRUE(waitUntil([&] { return isNear(placeOf(card()), start + QPoint(x, 200)); }))
            << x << " is at " << (placeOf(card()) - start).x();
        EXPECT_TRUE(isNear(placeOf(*sideControls), placeOf(card()) + apart));
    }
    input({"mouseup", "1"});
    EXPECT_TRUE(waitUntil([&] {
        return QRect(640, 0, 640, 800).contains(QRect(placeOf(card()), placeOf(*sideControls)))
            && isNear(placeOf(*sideControls), placeOf(card()) + apart);
    }));
}
