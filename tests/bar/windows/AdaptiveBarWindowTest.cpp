#include "bar/windows/AdaptiveBarDisplays.h"
#include "platform/DesktopHabits.h"
#include "platform/KeyboardFocus.h"
#include "platform/UnmanagedWindows.h"
#include "platform/linux/Xcb.h"
#include "support/AdaptiveBarWindowStage.h"
#include "support/DesktopInput.h"
#include "support/DesktopSettings.h"
#include "support/SamplePanel.h"
#include "support/ShownPanel.h"

#include <QApplication>
#include <QClipboard>
#include <QPointingDevice>
#include <QTemporaryFile>
#include <QTouchEvent>
#include <QUrlQuery>
#include <QWindow>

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
        // Or the next click would meet the paper, while the page is out of sight.
        for (WebPanelWindow* each : {&card(), &strip()})
            EXPECT_TRUE(waitUntil([&] { return each->host().webView().y() == 0; }));
    }
    QByteArray textBelow()
    {
        written.seek(0);
        return written.readAll();
    }

    bool goesBelow(const char* text)
    {
        input({"type", QString(text) + "\n"});
        return waitUntil([&] { return textBelow().endsWith(QByteArray(text) + "\n"); });
    }
    static bool hasKeyboard(const QWidget& window)
    {
        return window.isActiveWindow() && focusedWindow() == window.winId();
    }
    static void clickIntoField()
    {
        click(card(), "document.querySelector('textarea')");
        EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
    }
    // With the mouse
    static void selectWords()
    {
        const QString words = "document.querySelector('h1')";
        EXPECT_TRUE(waitForPage(card().host(), words));
        const QPoint middle = card().pos() + pointOf(card().host(), words);
        const auto x = [&](int offset) { return QString::number(middle.x() + offset); };
        const QString y = QString::number(middle.y());
        pressAt(middle - QPoint(200, 0), // it is as wide as the card
            {"mousedown", "1", "sleep", "0.1", "mousemove", x(-190), y, "sleep", "0.1", "mousemove",
                x(100), y, "sleep", "0.1", "mouseup", "1"});
    }

    static bool canBeSeen(QRect panel)
    {
        return waitForColor(panel.bottomLeft() + QPoint(14, -3), "#f1f0e9");
    }
    static QRect sideControls()
    {
        return {card().panelGeometry().topRight() + QPoint(9, 0), QSize(28, 48)};
    }
    static bool allCanBeSeen()
    {
        return canBeSeen(card().panelGeometry()) && canBeSeen(strip().panelGeometry())
            && canBeSeen(sideControls());
    }

    // Another program's window, once it has the keyboard
    static QString open(Process& program, const char* color)
    {
        program.start("xterm", {"-bg", color, "-geometry", "170x40+0+0", "-e", "cat"});
        EXPECT_TRUE(waitForColor({980, 400}, color));
        clickAt({980, 400});
        EXPECT_TRUE(waitUntil([&] {
            return processOfWindow(displayConnection(), activeWindow()) == program.processId();
        }));
        return QString::number(activeWindow());
    }
    static uint32_t activeWindow() { return desktopProperty("_NET_ACTIVE_WINDOW"); }
    static uint32_t desktopProperty(const char* name)
    {
        xcb_connection_t* const connection = displayConnection();
        return idProperty(connection, rootWindow(connection), atomNamed(connection, name));
    }

    // To be taken for another desktop
    static void nameWindowManager(const QByteArray& name)
    {
        xcb_connection_t* const connection = displayConnection();
        xcb_change_property(connection, XCB_PROP_MODE_REPLACE,
            desktopProperty("_NET_SUPPORTING_WM_CHECK"), atomNamed(connection, "_NET_WM_NAME"),
            atomNamed(connection, "UTF8_STRING"), 8, uint32_t(name.size()), name.constData());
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

    clickIntoField();
    input({"type", "to the model"});
    input({"key", "Return", "Escape"});
    EXPECT_TRUE(waitUntil([this] { return client->texts.back().contains("to the model"); }));
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    input({"type", "four"});
    input({"key", "Return"});
    EXPECT_TRUE(waitUntil([this] { return textBelow() == "one two three four\n"; }))
        << textBelow().constData();
}

TEST_F(AdaptiveBarWindowTest, AQuestionThatTheMouseAnswersTakesNoKeyboard)
{
    startSession();
    clickIntoField(); // its field is where the focus goes back to after a question
    clickAt({20, 700});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    bar.change(setIdleAutoEndWarning, 30);
    click(card(), "document.querySelector('[data-safe]')");
    bar.change(setIdleAutoEndWarning, std::nullopt);
    EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea')"));
    EXPECT_TRUE(goesBelow("one"));
}

TEST_F(AdaptiveBarWindowTest, WhoPutsItsFieldAwayByAClickGoesOnBelow)
{
    startSession();
    const auto expectKeysBelow = [this](const char* name) {
        EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); })) << name;
        EXPECT_TRUE(goesBelow(name));
    };
    clickIntoField();
    input({"type", "a"});
    clickAt(sideControls().topLeft() + QPoint(14, 12));
    expectKeysBelow("small");
    clickIntoField();
    click(card(), "document.querySelector('.fold')");
    expectKeysBelow("folded");

    bar.change(expand);
    clickIntoField();
    bar.change(applyLatestSummary, GeminiLiveSessionSummary{.summaryText = "Done"});
    ASSERT_TRUE(waitForPage(card().host(), "!document.querySelector('textarea')"));
    EXPECT_TRUE(card().isActiveWindow()) << "it came by itself";
    click(card(), "document.querySelector('.actions .button')"); // closes it
    expectKeysBelow("summary");
}

TEST_F(AdaptiveBarWindowTest, WordsOfTheCardAreCopiedByTheirSelection)
{
    startSession();
    const auto copy = [] {
        QGuiApplication::clipboard()->clear();
        input({"keydown", "ctrl", "key", "c", "key", "c", "keyup", "ctrl"}); // as many do
        EXPECT_TRUE(waitUntil([] { return !QGuiApplication::clipboard()->text().isEmpty(); }));
    };
    for (int time = 0; time < 2; ++time) {
        selectWords();
        EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
        copy();
        EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    }
    EXPECT_TRUE(goesBelow("one"));
    click(card(), "document.querySelector('.chip')"); // while they still stand selected
    EXPECT_TRUE(goesBelow("two"));

    clickIntoField();
    input({"type", "a"});
    selectWords();
    copy();
    input({"type", "b"});
    EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea').value === 'ab'"));
    EXPECT_EQ(textBelow(), "one\ntwo\n");
}

TEST_F(AdaptiveBarWindowTest, AClickThatSelectsNothingMoreGivesTheKeyboardBack)
{
    startSession();
    for (const auto& [panel, element] :
        {std::pair(&card(), "h1"), {&card(), ".chip"}, {&strip(), "[role=tab]:nth-child(2)"}}) {
        selectWords();
        ASSERT_TRUE(waitUntil([] { return hasKeyboard(card()); })) << element;
        click(*panel, QString("document.querySelector('%1')").arg(element));
        EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); })) << element;
        EXPECT_TRUE(goesBelow(element));
    }
}

TEST_F(AdaptiveBarWindowTest, ControlThatIsReleasedElsewhereTakesNoKeyboardFromItsField)
{
    startSession();
    for (const bool isInField : {false, true}) {
        selectWords();
        ASSERT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
        QGuiApplication::clipboard()->clear();
        input({"keydown", "ctrl", "key", "c"});
        EXPECT_TRUE(waitUntil([] { return !QGuiApplication::clipboard()->text().isEmpty(); }));
        if (!isInField) {
            clickAt({20, 700});
            EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
            input({"keyup", "ctrl"});
        }
        clickIntoField();
        input({"keyup", "ctrl", "type", "a"});
        input({"key", "ctrl+a", "type", "b"});
        EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea').value === 'b'"));
    }
    EXPECT_EQ(textBelow(), "");
}

TEST_F(AdaptiveBarWindowTest, WordsAreCopiedAlsoAfterAMenuInItsField)
{
    startSession();
    clickIntoField();
    input({"click", "3"});
    ASSERT_TRUE(waitUntil([] { return QApplication::activePopupWidget(); }));
    input({"key", "Escape"});
    ASSERT_TRUE(waitUntil([] { return !QApplication::activePopupWidget(); }));
    clickAt({20, 700});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    selectWords();
    EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
}

TEST_F(AdaptiveBarWindowTest, TheArrowSendsAndLeavesTheKeyboardWhereItIs)
{
    startSession();
    const QString arrow = "document.querySelector('[type=submit]')";
    const auto isSent = [this](const char* question) {
        return waitUntil([&] { return client->texts.back().contains(question); });
    };
    clickIntoField();
    input({"type", "first"});
    clickAt({20, 700});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    click(card(), arrow);
    EXPECT_TRUE(isSent("first"));
    EXPECT_TRUE(goesBelow("one"));

    clickIntoField();
    input({"type", "second"});
    click(card(), arrow);
    EXPECT_TRUE(isSent("second"));
    input({"type", "third"});
    input({"key", "Tab", "key", "Return"}); // by the arrow, too
    EXPECT_TRUE(isSent("third"));
    input({"type", "d"});
    EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea').value === 'd'"));
    EXPECT_EQ(textBelow(), "one\n");
}

TEST_F(AdaptiveBarWindowTest, NoSessionEndsWhileSomebodyTypesSlowly)
{
    startSession();
    clickIntoField();
    run(std::chrono::seconds(871)); // after fifteen minutes without a sign it ends
    EXPECT_TRUE(waitForPage(card().host(), "!document.querySelector('textarea')"));
    QString typed;
    for (const QChar letter : QString("slowly")) {
        input({"type", letter});
        typed += letter;
        EXPECT_TRUE(waitForPage(
            card().host(), "document.querySelector('textarea')?.value === '" + typed + "'"));
        run(std::chrono::minutes(4));
    }
    EXPECT_EQ(status(), GeminiLiveSessionStatus::Connected);
}

TEST_F(AdaptiveBarWindowTest, WhatIsTypedAndNotSentGoesWithItsAccount)
{
    const auto signIn = [this](const char* userID) {
        bar.change([&](AdaptiveBarState& state) { state.userID = userID; });
    };
    signIn("ada");
    startSession();
    clickIntoField();
    input({"type", "secret"});
    EXPECT_TRUE(
        waitForPage(card().host(), "document.querySelector('textarea').value === 'secret'"));
    bar.change([](AdaptiveBarState& state) { state.position.isVisible = false; });
    signIn("bob");
    bar.change(reveal);
    EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea').value === ''"));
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
    // Until the page has taken the question away, it would take the next key, too.
    EXPECT_TRUE(waitForPage(card().host(), "!document.querySelector('[data-safe]')"));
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

    // The same click once more folds it again.
    const QPoint corner = card().panelGeometry().topLeft();
    for (const QPoint place : {QPoint(40, 24), {46, 24}, {8, 8}, {40, 40}})
        for (const int width : {300, 48}) {
            clickAt(corner + place);
            EXPECT_TRUE(waitUntil([&] { return card().panelGeometry().width() == width; }))
                << place.x() << ' ' << width;
        }
}

TEST_F(AdaptiveBarWindowTest, AClickMaySlipByThreePoints)
{
    for (const int scale : {2, 1}) {
        DesktopSettings::current->set("Xft/DPI " + QByteArray::number(96 * 1024 * scale));
        EXPECT_TRUE(waitUntil([&] { return card().devicePixelRatio() == scale; }));
        bar.change(setMinimizedTextCollapsed, true);
        EXPECT_TRUE(waitUntil([] { return card().panelGeometry().size() == QSize(48, 48); }));
        const QPoint held = card().panelGeometry().center() * scale;
        pressAt(held);
        movePointer(held + QPoint(3 * scale, 0));
        input({"mouseup", "1"});
        EXPECT_TRUE(waitUntil([this] { return !shown().content.isMinimizedTextCollapsed; }))
            << scale;
    }
}

TEST_F(AdaptiveBarWindowTest, AQuestionOverWhichTheBarWasFoldedIsTypedOn)
{
    bar.toggleMinimizedTextPrompt();
    ASSERT_TRUE(waitForPage(card().host(), "document.querySelector('textarea')"));
    clickIntoField();
    input({"type", "half "});
    click(card(), "document.querySelector('.fold')");
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().width() == 48; }));
    EXPECT_TRUE(goesBelow("one"));
    clickAt(card().panelGeometry().center());
    EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
    input({"type", "done"});
    EXPECT_TRUE(
        waitForPage(card().host(), "document.querySelector('textarea').value === 'half done'"));
    EXPECT_EQ(textBelow(), "one\n");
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

TEST_F(AdaptiveBarWindowTest, ComesBackAboveManagedWindowsButNotAboveAMenuOrALocker)
{
    startSession();
    QWidget menu(nullptr, Qt::ToolTip);
    menu.setStyleSheet("background: firebrick");
    menu.setGeometry(card().panelGeometry().adjusted(100, -40, -100, 200));
    menu.show();
    ASSERT_TRUE(waitForColor(card().panelGeometry().center(), "firebrick"));

    const auto isBetween = [] {
        return allCanBeSeen() && colorAt(card().panelGeometry().center()) == QColor("firebrick")
            && colorAt(strip().panelGeometry().center()) == QColor("firebrick");
    };
    strip().lower();
    card().lower();
    EXPECT_TRUE(isBetween());
    for (const bool isVisible : {false, true})
        bar.change([=](AdaptiveBarState& state) { state.position.isVisible = isVisible; });
    EXPECT_TRUE(isBetween());
}

TEST_F(AdaptiveBarWindowTest, StaysBelowTheSwitcherOfOpenboxAndThenAtRest)
{
    startSession();
    Process other;
    open(other, "firebrick");
    const XcbConnection connection = openXcbConnection();
    const auto isSwitcher = [&](xcb_window_t window) {
        return windowProperty(connection.get(), window, XCB_ATOM_WM_CLASS)
                   .startsWith("OPENBOX_FOCUS_CYCLE_POPUP")
            && isMapped(connection.get(), window);
    };
    input({"keydown", "alt", "key", "Tab"});
    std::vector<xcb_window_t> stack;
    const auto findSwitcher = [&] {
        stack = topLevelWindows(connection.get());
        return std::ranges::find_if(stack, isSwitcher);
    };
    EXPECT_TRUE(waitUntil([&] { return findSwitcher() != stack.end(); }));
    const auto own = UnmanagedWindows::shown();
    ASSERT_EQ(own.size(), 3);
    EXPECT_EQ(std::ranges::find_first_of(findSwitcher(), stack.end(), own.begin(), own.end()),
        stack.end());
    input({"keyup", "alt"});
    EXPECT_TRUE(allCanBeSeen());

    selectRootEvents(connection.get(), XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY);
    waitUntil([&, end = QDeadlineTimer(200)] { return end.hasExpired(); });
    dropEvents(connection.get());
    waitUntil([&, end = QDeadlineTimer(300)] { return end.hasExpired(); });
    EXPECT_FALSE(dropEvents(connection.get()));
}

TEST_F(AdaptiveBarWindowTest, StepsAsideForAPanelAndFoldsForALargeOne)
{
    startSession();
    const QRect home = card().panelGeometry();
    PanelWindow panel;
    panel.setHasRim(false);
    engine.places().addPanel(panel);
    const auto isClear = [&] { return !engine.places().bar.intersects(panel.panelGeometry()); };
    const auto isAtHome = [&] { return card().panelGeometry() == home && strip().isVisible(); };

    panel.setPanelGeometry({800, 20, 320, 600});
    clickAt(home.topLeft() + QPoint(60, 3));
    panel.show();
    waitUntil([end = QDeadlineTimer(300)] { return end.hasExpired(); });
    EXPECT_TRUE(isAtHome()) << "for the second click";
    movePointer({20, 700});
    EXPECT_TRUE(waitUntil(isClear));
    EXPECT_TRUE(allCanBeSeen());
    panel.hide();
    EXPECT_TRUE(waitUntil(isAtHome));

    panel.setPanelGeometry({210, 20, 860, 650});
    panel.show();
    EXPECT_TRUE(waitUntil([&] { return isClear() && !strip().isVisible(); }));
    panel.hide();
    EXPECT_TRUE(waitUntil(isAtHome));

    // Panels have their buttons in the head and at the lower left.
    panel.setPanelGeometry({40, 20, 1200, 760});
    panel.show();
    const auto isInCorner = [&] { return engine.places().bar.contains(1260, 780); };
    EXPECT_TRUE(waitUntil(isInCorner));

    // A summary can't fold.
    panel.hide();
    EXPECT_TRUE(waitUntil(isAtHome));
    bar.change([](AdaptiveBarState& state) {
        state.liveControl.latestSessionSummary = GeminiLiveSessionSummary{.titleText = "Talk"};
    });
    EXPECT_TRUE(waitUntil([] { return !strip().isVisible(); }));
    EXPECT_FALSE(isInCorner());
    panel.show();
    EXPECT_TRUE(waitUntil(isInCorner));
}

TEST_F(AdaptiveBarWindowTest, StepsAsideForWhatAnotherProgramPutsInFront)
{
    startSession();
    const QRect home = card().panelGeometry();
    Process launcher;
    const uint32_t window = open(launcher, "firebrick").toUInt();
    const auto resize = [window](const char* height) {
        input({"windowsize", QString::number(window), "1000", height});
    };
    resize("250");
    EXPECT_TRUE(waitForColor({980, 400}, "steelblue"));
    EXPECT_EQ(card().panelGeometry(), home) << "it is a window like any other";

    const auto isBelow = [](int y) { return strip().panelGeometry().top() > y; };
    clickAt(home.topLeft() + QPoint(60, 3)); // the pointer holds it, but not over a launcher
    resize("100"); // as low as one that doesn't ask to be above
    EXPECT_TRUE(waitUntil([&] { return isBelow(100); }));
    resize("250");
    EXPECT_TRUE(waitUntil([&] { return card().panelGeometry() == home; }));

    xcb_connection_t* const connection = displayConnection();
    askWindowManager(
        connection, window, "_NET_WM_STATE", {1, atomNamed(connection, "_NET_WM_STATE_ABOVE")});
    EXPECT_TRUE(waitUntil([&] { return isBelow(250); }));
    resize("300"); // it has found something
    EXPECT_TRUE(waitUntil([&] { return isBelow(300); }));
    windows.takeKeyboard();
    EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
    input({"sleep", "0.1"});
    EXPECT_EQ(engine.places().panels().size(), 1) << "while it has lent the keyboard";
    launcher.terminate();
    EXPECT_TRUE(waitUntil([&] { return card().panelGeometry() == home; }));

    // LXDE asks whether to log out in the middle of the whole screen.
    Process question;
    question.start("xterm", {"-name", "lxsession-logout", "-fullscreen", "-bg", "firebrick"});
    EXPECT_TRUE(waitUntil([&] { return !engine.places().bar.intersects({440, 0, 400, 800}); }));
    question.terminate();
    EXPECT_TRUE(waitUntil([&] { return card().panelGeometry() == home; }));
}

TEST_F(AdaptiveBarWindowTest, APasswordStaysOutOfItWhereItMakesRoomForTheQuestionOnEveryDesktop)
{
    startSession();
    clickIntoField();
    input({"type", "a"});
    Process question;
    question.start("xterm",
        {"-name", "lxsession-logout", "-fullscreen", "-e", "sh", "-c",
            "cat >>" + written.fileName()});
    EXPECT_TRUE(waitUntil([this] { return shown().content.mode == AdaptiveBarMode::Minimized; }));
    EXPECT_TRUE(goesBelow("secret"));
    EXPECT_EQ(evaluate(card().host(), "document.querySelector('textarea').value"), "a");
}

TEST_F(AdaptiveBarWindowTest, KeepsTheKeyboardWhenTheInputSourceIsChanged)
{
    startSession();
    const QString behind = QString::number(activeWindow());
    clickIntoField();
    input({"type", "ac"});
    input({"key", "Left"});
    // As GNOME does
    input({"keydown", "super", "key", "space", "windowfocus", behind, "keyup", "super"});
    EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
    input({"windowfocus", behind});
    EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
    input({"type", "b"});
    EXPECT_TRUE(waitForPage(card().host(), "/b/.test(document.querySelector('textarea').value)"));
    EXPECT_EQ(
        evaluate(card().host(), "document.querySelector('textarea').value").toString().remove(' '),
        "abc");

    input({"key", "space", "windowfocus", behind}); // as after any other key
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    EXPECT_TRUE(goesBelow("one"));

    clickIntoField();
    input({"key", "super+space"});
    Process launcher;
    launcher.start("xterm", {"-e", "cat"});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
}

TEST_F(AdaptiveBarWindowTest, KeepsTheKeyboardWhenGnomeChangesTheLayoutByModifiersAlone)
{
    nameWindowManager("GNOME Shell");
    const auto nameBack = qScopeGuard([] { nameWindowManager("Openbox"); });
    startSession();
    const QString behind = QString::number(activeWindow());
    clickIntoField();
    for (const auto& [first, second] : {std::pair("alt", "shift"), {"shift", "alt"}}) {
        input({"keydown", first, "keydown", second, "windowfocus", behind, "keyup", second, "keyup",
            first});
        EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); })) << first;
        input({"key", "shift+a", "key", "b", "windowfocus", behind}); // it is slow
        EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); })) << first;
    }
    input({"key", "alt+a", "windowfocus", behind}); // as after any other shortcut
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    EXPECT_TRUE(goesBelow("one"));
}

TEST_F(AdaptiveBarWindowTest, KeepsTheKeyboardWhenItsLenderClosesBecauseOfThat)
{
    startSession();
    const QString behind = QString::number(activeWindow());
    Process launcher;
    const QString window = open(launcher, "firebrick");
    clickIntoField();
    input({"windowunmap", "--sync", window, "windowfocus", behind}); // as KWin does
    EXPECT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
    input({"type", "here"});
    EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea').value === 'here'"));
    input({"key", "Escape"});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    EXPECT_TRUE(goesBelow("one"));
}

TEST_F(AdaptiveBarWindowTest, AClickOnWhatTakesNoKeyboardOnlyEndsTheWaysToStart)
{
    Process keys;
    keys.start("xterm",
        {"-bg", "firebrick", "-geometry", "40x8+800+600", "-xrm", "*overrideRedirect: true", "-e",
            "cat"});
    const QPoint key(900, 650);
    ASSERT_TRUE(waitForColor(key, "firebrick"));
    click(card(), "document.querySelector('[aria-haspopup=menu]')");
    ASSERT_TRUE(waitUntil([] { return hasKeyboard(card()); }));
    clickAt(key);
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));

    startSession();
    clickIntoField();
    clickAt(key);
    input({"sleep", "0.4", "type", "here"}); // by then it would have been given back
    EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea').value === 'here'"));
}

TEST_F(AdaptiveBarWindowTest, IsHiddenWhileTheScreenIsLocked)
{
    startSession();
    clickIntoField();
    isScreenLocked.set(true);
    bar.change(reveal); // as by an answer that comes
    windows.takeKeyboard();
    for (const QRect part : {card().panelGeometry(), strip().panelGeometry(), sideControls()})
        EXPECT_TRUE(waitForColor(part.bottomLeft() + QPoint(14, -3), "steelblue"));
    EXPECT_TRUE(goesBelow("password"));
    isScreenLocked.set(false);
    EXPECT_TRUE(allCanBeSeen());
}

TEST_F(AdaptiveBarWindowTest, OnlyAClickHoldsItBelowThePointer)
{
    const QRectF screen = screens.front().visibleFrame;
    const QPointF place = anchorPlaces(screen)[7];
    bar.updatePositionFromWindowFrame(place, screens.front());
    const auto isAtItsPlace = [&](Strip strip) {
        const QRect frame = card().panelGeometry();
        return frame == framesAt(place, frame.size(), strip, screen).card;
    };
    movePointer(card().panelGeometry().topLeft() + QPoint(20, 20));
    startSession();
    EXPECT_TRUE(waitUntil([&] { return isAtItsPlace(Strip::Shown); }));

    // The question after "End" comes to the pointer, and goes home once that has left it.
    const int top = strip().panelGeometry().top();
    click(strip(), "[...document.querySelectorAll('button')].at(-1)");
    ASSERT_TRUE(waitUntil([] { return !strip().isVisible(); }));
    EXPECT_TRUE(waitUntil([&] { return card().panelGeometry().top() == top; }));
    EXPECT_TRUE(card().panelGeometry().contains(QCursor::pos()));
    movePointer({20, 20});
    EXPECT_TRUE(waitUntil([&] { return isAtItsPlace(Strip::Hidden); }));
}

TEST_F(AdaptiveBarWindowTest, WhoDoesNotEndTheSessionFindsItWhereItWas)
{
    startSession();
    const QString keepGoing =
        "[...document.querySelectorAll('button')].find(b => b.textContent == 'Keep going')";
    for (const QPointF place : anchorPlaces(screens.front().visibleFrame)) {
        bar.updatePositionFromWindowFrame(place, screens.front());
        const QRect home = card().panelGeometry();
        for (int time = 0; time < 2; ++time) {
            click(strip(), "[...document.querySelectorAll('button')].at(-1)");
            ASSERT_TRUE(waitUntil([] { return !strip().isVisible(); }));
            click(card(), keepGoing);
            ASSERT_TRUE(waitUntil([] { return strip().isVisible(); }));
            EXPECT_EQ(card().panelGeometry(), home);
        }
    }
}

// A page that takes a touch or a pen gets no click of the mouse for it.
TEST_F(AdaptiveBarWindowTest, AFingerHoldsItAsAClickDoes)
{
    const QString fold = "document.querySelector('.fold')";
    ASSERT_TRUE(waitForPage(card().host(), fold));
    bar.updatePositionFromWindowFrame(
        anchorPlaces(screens.front().visibleFrame)[7], screens.front());
    const QRect unfolded = card().panelGeometry();
    const auto isBelowPointer = [] { return card().panelGeometry().contains(QCursor::pos()); };
    const QPointingDevice touchscreen("touchscreen", 1, QInputDevice::DeviceType::TouchScreen,
        QPointingDevice::PointerType::Finger, QInputDevice::Capability::Position, 1, 0);
    for (const bool isFinger : {false, true}) {
        movePointer(card().pos() + pointOf(card().host(), fold));
        const QEventPoint finger(1, QEventPoint::Pressed, {2, 2}, card().pos() + QPointF(2, 2));
        QTouchEvent touch(QEvent::TouchBegin, &touchscreen, {}, {finger});
        if (isFinger)
            QCoreApplication::sendEvent(static_cast<QObject*>(card().windowHandle()), &touch);
        evaluate(card().host(), fold + ".click()");
        EXPECT_TRUE(waitUntil([&] { return card().panelGeometry().width() < unfolded.width(); }));
        // It would leave at once.
        const QDeadlineTimer moment(500);
        waitUntil([&] { return isFinger ? moment.hasExpired() : !isBelowPointer(); });
        EXPECT_EQ(isBelowPointer(), isFinger);
        movePointer({20, 20});
        bar.change(setMinimizedTextCollapsed, false);
        EXPECT_TRUE(waitUntil([&] { return card().panelGeometry() == unfolded; }));
    }
}

TEST_F(AdaptiveBarWindowTest, DoesNotGlideWhereMotionIsReduced)
{
    const auto isThereAtOnce = [this](double y) {
        const QPoint before = card().pos();
        bar.change([y](AdaptiveBarState& state) { state.position.normalizedPosition.setY(y); });
        return card().pos() != before;
    };
    const QByteArray flags = qgetenv("QTWEBENGINE_CHROMIUM_FLAGS");
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags + " --force-prefers-reduced-motion");
    EXPECT_TRUE(isThereAtOnce(0));
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags);
    EXPECT_FALSE(isThereAtOnce(1));
}

// Says itself that it keeps the lowest 340 points, of the screen on which it is.
struct TaskBar : QWidget {
    TaskBar()
    {
        setGeometry(700, 500, 100, 100);
        show();
        const char* const property = "_NET_WM_STRUT_PARTIAL";
        QProcess::execute("xprop",
            {"-id", QString::number(winId()), "-f", property, "32c", "-set", property,
                "0,0,0,340"});
    }
};

TEST_F(AdaptiveBarWindowTest, MovesToAnotherScreenWhenItsOwnGoes)
{
    TwoScreens desktop;
    startSession();
    const auto numbered = connectedBarScreens();
    bar.updatePositionFromWindowFrame({960, 400}, numbered.back());
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().left() >= 640; }));

    const TaskBar taskBar;
    EXPECT_TRUE(waitUntil([&] {
        isScreenLocked.set(true);
        isScreenLocked.set(false);
        return card().panelGeometry().bottom() < 460;
    })) << "it looks for task bars when it is shown";

    desktop.unplugRight();
    EXPECT_TRUE(waitUntil([] {
        return QRect(0, 0, 640, 800).contains(card().panelGeometry())
            && QRect(0, 0, 640, 800).contains(strip().panelGeometry());
    }));
}

TEST_F(AdaptiveBarWindowTest, MakesRoomForATaskBarThatFollowsItsScreenLater)
{
    const TwoScreens desktop;
    const auto right = connectedBarScreens().back();
    bar.updatePositionFromWindowFrame(anchorPlaces(right.visibleFrame)[7], right);
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().left() >= 640; }));
    QScreen* const screen = QGuiApplication::screens().back();
    Q_EMIT screen->availableGeometryChanged(screen->availableGeometry());
    QCoreApplication::processEvents();
    ASSERT_GT(card().panelGeometry().bottom(), 460);
    const TaskBar taskBar;
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().bottom() < 460; }));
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

TEST(DesktopHabits, TellWhetherAnimationsAreSwitchedOff)
{
    qunsetenv("XDG_CURRENT_DESKTOP");
    for (const auto& [settings, areOff] : {std::pair("Gtk/EnableAnimations 0", true),
             {"Gtk/EnableAnimations 1\nGtk/Other 0", false}, {"", false}}) {
        DesktopSettings::current->set(settings);
        EXPECT_EQ(areAnimationsSwitchedOff(), areOff) << settings;
    }
}

TEST(DesktopHabits, TakeTheWorkAreaOfTwoScreensOnlyWhereItIsLikely)
{
    const TwoScreens desktop;
    const QRect right(640, 0, 640, 800);
    const QScreen& screen = *QGuiApplication::screenAt(right.center());
    for (const auto& [told, free] :
        {std::pair("0,30,1280,770", QRect(640, 30, 640, 770)), {"0,30,640,770", right},
            {"0,0,1280,760", {640, 0, 640, 760}}, {"0,340,1280,460", right}})
        EXPECT_TRUE(waitUntil([&] {
            QProcess::execute(
                "xprop", {"-root", "-f", "_NET_WORKAREA", "32c", "-set", "_NET_WORKAREA", told});
            return workAreaOf(screen) == free;
        })) << told;

    // Which it may tell nothing of
    TaskBar taskBar;
    for (const auto& [place, free] : {std::pair(700, QRect(640, 0, 640, 460)), {100, right}})
        EXPECT_TRUE(waitUntil([&] {
            taskBar.move(place, 500);
            return workAreaOf(screen) == free;
        })) << place;
}

TEST_F(AdaptiveBarWindowTest, StaysBelowTheNotificationsOfGnomeAlsoWhileItIsDragged)
{
    nameWindowManager("GNOME Shell");
    const auto nameBack = qScopeGuard([] { nameWindowManager("Openbox"); });
    Q_EMIT qGuiApp->primaryScreenChanged(qGuiApp->primaryScreen());
    ASSERT_TRUE(waitUntil([] { return card().panelGeometry().top() == 148; }));
    ASSERT_TRUE(waitUntil([] { return card().host().dragOverlay().isVisible(); }));

    const QPoint held = card().panelGeometry().topLeft() + QPoint(100, 3);
    pressAt(held);
    movePointer(held + QPoint(-200, -130));
    const QPoint highest(held.x() - 300, 140);
    EXPECT_TRUE(waitUntil([&] { return card().panelGeometry().topLeft() == highest; }));
    input({"mouseup", "1"});
}

TEST_F(AdaptiveBarWindowTest, AllItsWindowsFollowWhenTheScaleChanges)
{
    startSession();
    const auto pixelsOf = [](const QWidget& window) {
        xcb_connection_t* const connection = displayConnection();
        const XcbReply<xcb_get_geometry_reply_t> reply(xcb_get_geometry_reply(
            connection, xcb_get_geometry(connection, xcb_window_t(window.winId())), nullptr));
        return QRect(reply->x, reply->y, reply->width, reply->height);
    };
    for (const double scale : {2.0, 1.25, 1.0}) {
        DesktopSettings::current->set("Xft/DPI " + QByteArray::number(int(96 * 1024 * scale)));
        EXPECT_TRUE(waitUntil([&] { return card().devicePixelRatio() == scale; }));
        for (WebPanelWindow* each : {&card(), &strip()}) {
            EXPECT_TRUE(waitUntil([&] {
                return each->width() == 520
                    && pixelsOf(*each).size() == QSizeF(each->size()) * scale;
            })) << scale;
            EXPECT_TRUE(waitForPage(
                each->host(), QString("innerWidth === 520 && devicePixelRatio === %1").arg(scale)));
        }
        EXPECT_EQ(pixelsOf(strip()).left(), pixelsOf(card()).left());
        EXPECT_LT(pixelsOf(strip()).bottom(), pixelsOf(card()).top());
    }
}

TEST_F(AdaptiveBarWindowTest, ThePageOfACardThatIsTooHighForTheScreenFitsIntoIt)
{
    startSession();
    bar.change([](AdaptiveBarState& state) {
        state.content.mode = AdaptiveBarMode::TextBar;
        state.content.content = QString("A line\n").repeated(60);
    });
    ASSERT_TRUE(waitUntil([] { return card().panelGeometry().bottom() == 799 - 8; }));
    EXPECT_TRUE(waitForPage(card().host(),
        "innerHeight > 700 && document.querySelector('textarea').getBoundingClientRect().bottom < "
        "innerHeight"));
}

// The next five run under each window manager that is installed.

TEST_F(AdaptiveBarWindowTest, WhoSwitchesWindowsWhileThePointerIsOnItTypesOnOnEveryDesktop)
{
    const QByteArray manager = qgetenv("TEST_WINDOW_MANAGER");
    if (manager == "i3" || manager == "muffin" || manager == "mutter")
        GTEST_SKIP() << "it has no switcher of its own";
    const QPoint middle = screens.front().visibleFrame.center().toPoint(); // the switcher's place
    bar.updatePositionFromWindowFrame(middle - QPoint(0, 100), screens.front());
    startSession();
    EXPECT_TRUE(goesBelow("one")); // openbox may miss a shortcut that is a new display's first key
    Process other;
    open(other, "firebrick");
    ASSERT_TRUE(card().panelGeometry().contains(middle));
    clickAt(middle);
    const auto last = focusedWindow();
    input({"keydown", "alt", "key", "Tab", "sleep", "0.3", "keyup", "alt"});
    EXPECT_TRUE(waitUntil([&] { return focusedWindow() != last; }));
    EXPECT_TRUE(goesBelow("two"));
}

TEST_F(AdaptiveBarWindowTest, CanBeSeenAndLeavesTheKeyboardOnEveryDesktop)
{
    EXPECT_TRUE(canBeSeen(card().panelGeometry()));
    startSession();
    clickAt({20, 700});
    EXPECT_TRUE(goesBelow("one"));
    EXPECT_TRUE(allCanBeSeen());

    click(strip(), "document.querySelector('[role=tab]:nth-child(2)')");
    EXPECT_TRUE(waitUntil(
        [this] { return shown().content.selectedSurface == AdaptiveBarSurfaceTab::Plan; }));
    EXPECT_TRUE(goesBelow("two"));
    clickIntoField();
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

    clickAt(sideControls().topLeft() + QPoint(14, 12));
    EXPECT_TRUE(waitUntil([] { return !strip().isVisible(); }));
    click(card(), "document.querySelector('.fold')");
    EXPECT_TRUE(waitUntil([] { return card().panelGeometry().size() == QSize(48, 48); }));
    EXPECT_TRUE(canBeSeen(card().panelGeometry()));
    EXPECT_TRUE(goesBelow("four"));
    EXPECT_EQ(textBelow(), "one\ntwo\nthree\nfull screen\nwindow\nfour\n");
}

TEST_F(AdaptiveBarWindowTest, KeysForWindowsDoNothingWhileSomebodyTypesOnEveryDesktop)
{
    startSession();
    const QRect place = card().panelGeometry();
    clickIntoField();
    for (const char* key : {"alt+F4", "alt+F10", "super+Up", "super+Right"}) {
        input({"keydown", key, "sleep", "0.2", "keyup", key, "type", "x"});
        EXPECT_TRUE(hasKeyboard(card())) << key;
    }
    EXPECT_TRUE(waitForPage(card().host(), "document.querySelector('textarea').value === 'xxxx'"));
    EXPECT_EQ(card().panelGeometry(), place);
    EXPECT_TRUE(allCanBeSeen());

    // A click on the window that had the keyboard brings it back.
    clickAt({20, 700});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    EXPECT_TRUE(goesBelow("one"));

    // Where that window has gone, the topmost one gets it.
    Process other;
    open(other, "firebrick");
    clickIntoField();
    input({"sleep", "1.1"}); // for one that closes at once the bar keeps the keyboard
    other.terminate();
    EXPECT_TRUE(waitForColor({980, 400}, "steelblue"));
    if (hasKeyboard(card())) input({"key", "Escape"}); // most hand it on themselves
    EXPECT_TRUE(waitUntil([this] {
        input({"type", "two\n"});
        return textBelow().endsWith("two\n");
    }));
}

TEST_F(AdaptiveBarWindowTest, WhoTypesLosesNoLetterWhateverItShowsOnEveryDesktop)
{
    startSession();
    clickIntoField();
    using Edit = std::function<void(AdaptiveBarState&)>;
    const struct {
        const char* name;
        Edit change;
        Edit back = [](AdaptiveBarState&) { };
    } cases[] = {
        {"another card", [](auto& state) { state.content.card.titleText = "Another card"; }},
        {"the small bar", [](auto& state) { state.content.mode = AdaptiveBarMode::Minimized; }},
        {"the connection is replaced",
            [](auto& state) {
                applyLiveStatus(state, GeminiLiveSessionStatus::Connecting, {.canAsk = true});
            },
            [](auto& state) {
                applyLiveStatus(state, GeminiLiveSessionStatus::Connected, {.canAsk = true});
            }},
        {"the large bar", expand},
        {"a question", [](auto& state) { setIdleAutoEndWarning(state, 30); },
            [](auto& state) { setIdleAutoEndWarning(state, std::nullopt); }},
        {"the end of the session",
            [](auto& state) {
                applySummaryState(state, {.phase = GeminiLiveSessionSummaryState::Summarizing});
            },
            [](auto& state) { applySummaryState(state, {}); }},
    };
    const QString words = "how do I get there when all of this ";
    const auto typeDuring = [&](const auto& each) {
        const auto pass = [](int milliseconds) {
            const QDeadlineTimer end(milliseconds);
            waitUntil([&] { return end.hasExpired(); });
        };
        Process typist;
        typist.start("xdotool", {"type", "--delay", "30", words});
        pass(300);
        bar.change(each.change);
        pass(400);
        bar.change(each.back);
        EXPECT_TRUE(waitUntil([&] { return typist.state() == QProcess::NotRunning; }));
    };
    const QString field = "document.querySelector('textarea')?.value";
    for (const auto& each : cases) {
        typeDuring(each);
        EXPECT_TRUE(waitForPage(card().host(), field + " === '" + words + "'"))
            << each.name << ": " << evaluate(card().host(), field).toString().toStdString();
        input({"key", "ctrl+a", "key", "BackSpace"});
    }
    EXPECT_EQ(textBelow(), "");

    // Nor does the window behind, once they have clicked into it. A click on the bar changes
    // nothing.
    clickAt({20, 700});
    EXPECT_TRUE(waitUntil([] { return !card().isActiveWindow(); }));
    for (const auto& each : cases) {
        clickAt(card().panelGeometry().topLeft() + QPoint(60, 3));
        typeDuring(each);
        EXPECT_TRUE(goesBelow(each.name));
        EXPECT_TRUE(textBelow().endsWith((words + each.name + "\n").toUtf8())) << each.name;
    }
}

TEST_F(AdaptiveBarWindowTest, StaysWholeWhileOtherWindowsComeAndGoOnEveryDesktop)
{
    if (qgetenv("TEST_WINDOW_MANAGER") == "i3") GTEST_SKIP() << "it puts no window away";
    xcb_connection_t* const connection = displayConnection();
    startSession();

    askWindowManager(connection, rootWindow(connection), "_NET_SHOWING_DESKTOP", {1});
    EXPECT_TRUE(waitUntil([] { return desktopProperty("_NET_SHOWING_DESKTOP"); }));
    EXPECT_TRUE(allCanBeSeen()) << "show desktop";
    Process video;
    const QString videoWindow = open(video, "firebrick");
    EXPECT_TRUE(allCanBeSeen()) << "a new window after that";

    const auto fillScreen = [&](bool fills) {
        askWindowManager(connection, videoWindow.toUInt(), "_NET_WM_STATE",
            {fills, atomNamed(connection, "_NET_WM_STATE_FULLSCREEN")});
        return waitUntil([&] { return (colorAt({1270, 790}) == QColor("firebrick")) == fills; });
    };
    for (const bool fills : {true, false, true}) {
        EXPECT_TRUE(fillScreen(fills));
        EXPECT_TRUE(allCanBeSeen()) << "full screen: " << fills;
    }
    Process cover;
    open(cover, "seagreen");
    EXPECT_TRUE(allCanBeSeen()) << "full screen, covered";
    input({"windowactivate", videoWindow});
    EXPECT_TRUE(waitForColor({980, 400}, "firebrick"));
    input({"windowminimize", videoWindow});
    EXPECT_TRUE(waitForColor({980, 400}, "seagreen"));
    EXPECT_TRUE(allCanBeSeen()) << "full screen, minimized";

    // Without Cinnamon around it muffin paints no window once the workspace has changed.
    if (qgetenv("TEST_WINDOW_MANAGER") == "muffin") return;
    input({"set_num_desktops", "2", "set_desktop", "1"});
    EXPECT_TRUE(waitUntil([] { return colorAt({980, 400}) != QColor("seagreen"); }));
    EXPECT_TRUE(allCanBeSeen()) << "second workspace";
    // The window manager ends the change by a choice of who has the keyboard, which would undo a
    // click that is quicker than any hand. It is through once it has shown a window there.
    Process neighbour;
    open(neighbour, "goldenrod");
    clickIntoField();
    input({"type", "from here"});
    input({"key", "Return"});
    EXPECT_TRUE(waitUntil([this] { return client->lastText().contains("from here"); }));
    input({"set_desktop", "0"});
    EXPECT_TRUE(waitForColor({980, 400}, "seagreen"));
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
