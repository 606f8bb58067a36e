#include "webpanel/WebPanelWindow.h"
#include "base/Localized.h"
#include "support/DesktopInput.h"
#include "support/SamplePanel.h"

#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QPainter>
#include <QTemporaryFile>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

class WebPanelWindowTest : public testing::Test {
protected:
    enum class Keyboard { Own, Borrowed };
    explicit WebPanelWindowTest(Keyboard keyboard = Keyboard::Own)
    {
        if (keyboard == Keyboard::Borrowed) window.leaveKeyboardToOthers();
        EXPECT_TRUE(written.open());
        other.start("xterm",
            {"-bg", "steelblue", "-maximized", "-e", "sh", "-c", "cat >" + written.fileName()});
        EXPECT_TRUE(waitForColor(inside, "steelblue"));
        window.setPanelGeometry(panel);
        window.show();
        EXPECT_TRUE(waitForPage(window.host(), "document.querySelector('.panel')"));
    }

    void click(const QString& element, QPoint panelPosition)
    {
        clickAt(panelPosition + pointOf(window.host(), element)); // there is no rim here
    }

    // What the other window has got of the keyboard, line by line.
    QByteArray textBelow()
    {
        written.seek(0);
        return written.readAll();
    }
    QString field() { return evaluate(window.host(), textField + ".value").toString(); }
    bool hasFocus(const QString& element)
    {
        return evaluate(window.host(), "document.activeElement === " + element).toBool();
    }

    const QString textField = "document.querySelector('textarea')";
    const QString button = "document.querySelector('.button.main')";
    const QRect panel{400, 200, 320, 380};
    const QPoint inside = panel.topLeft() + QPoint(200, 370);
    const QPoint inRim = panel.topLeft() - QPoint(14, 14);
    const QPoint inCorner = panel.topLeft() + QPoint(1, 1);

    QTemporaryFile written;
    Process other;
    WebPanelEngine engine{PAGES, [](const QUrl&) { }};
    SampleController controller;
    WebPanelWindow window{engine, "sample", controller.page};
};

TEST_F(WebPanelWindowTest, SharesItsProcessWithOtherPanels)
{
    SampleController controller;
    WebPanelWindow second(engine, "sample", controller.page);
    second.show();
    EXPECT_TRUE(waitForPage(second.host(), "document.querySelector('.panel')"));
    const auto processOf = [](WebPanelWindow& panel) {
        return panel.host().webView().page()->renderProcessPid();
    };
    EXPECT_EQ(processOf(second), processOf(window));
}

TEST_F(WebPanelWindowTest, IsOpaqueUntilACompositorRuns)
{
    EXPECT_TRUE(waitForColor(inCorner, "#f1f0e9"));
    EXPECT_TRUE(waitForColor(inRim, "steelblue"));
    EXPECT_EQ(window.geometry(), panel);

    Process picom;
    picom.start("picom", {"--config", "/dev/null", "--backend", "xrender"});
    EXPECT_TRUE(waitForPage(window.host(), "!('opaque' in document.documentElement.dataset)"));
    EXPECT_EQ(window.panelGeometry(), panel);
    EXPECT_TRUE(waitForColor(inside, "#f1f0e9"));
    EXPECT_TRUE(waitForColor(inRim, "steelblue"));

    EXPECT_TRUE(waitUntil([&] {
        const auto& drag = window.host().dragOverlay().dragRects();
        return !drag.empty() && drag[0].topLeft() == QPointF(16, 16);
    }));

    clickAt(inside);
    EXPECT_TRUE(waitUntil([&] { return window.isActiveWindow(); }));
    clickAt(inRim); // goes to the window below
    EXPECT_TRUE(waitUntil([&] { return !window.isActiveWindow(); }));

    picom.terminate();
    EXPECT_TRUE(waitForPage(window.host(), "'opaque' in document.documentElement.dataset"));
    EXPECT_TRUE(waitForColor(inCorner, "#f1f0e9"));
}

TEST_F(WebPanelWindowTest, TheHeadMovesItAndAllElseStaysClickable)
{
    ASSERT_TRUE(waitUntil([&] { return window.host().dragOverlay().isVisible(); }));
    const QPoint title = panel.topLeft() + pointOf(window.host(), "document.querySelector('h1')");
    const QPoint moved = panel.topLeft() + QPoint(100, 50);
    grabAt(title, window.host().dragOverlay().onGrabbed);
    // The window manager needs a moment to take over, and tells where the window is at the end.
    EXPECT_TRUE(waitUntil([&, step = 0]() mutable {
        movePointer(title + QPoint(50 + ++step % 50, 30));
        return colorAt(inCorner) == "steelblue";
    }));
    movePointer(title + QPoint(100, 50));
    input({"mouseup", "1"});
    EXPECT_TRUE(waitUntil([&] { return window.panelGeometry().topLeft() == moved; }));

    click("document.querySelector('.head .tool')", moved);
    EXPECT_TRUE(waitUntil([&] { return controller.lastAction() == "sample/close"; }));

    click("document.querySelector('textarea')", moved);
    input({"type", "hello"});
    input({"key", "Return"});
    ASSERT_TRUE(waitUntil([&] { return controller.lastAction() == "sample/press"; }));
    EXPECT_EQ(controller.actions.back().second, (Json{{"words", "hello"}}));
}

// The time of a double click outlasts the test: nothing depends on how fast it runs.
struct EndlessDoubleClick {
    EndlessDoubleClick() { QGuiApplication::styleHints()->setMouseDoubleClickInterval(600'000); }
    ~EndlessDoubleClick() { QGuiApplication::styleHints()->setMouseDoubleClickInterval(-1); }
};

class StillPointerTest : private EndlessDoubleClick, public WebPanelWindowTest {
protected:
    StillPointerTest()
    {
        movePointer({20, 700});
        evaluate(window.host(), R"(
            window.clicks = [];
            window.put = (words) => {
                document.body.innerHTML = `<button id="b">${words}<span></span></button>`;
                b.style.cssText = 'width: 100vw; height: 100vh; background: #f1f0e9';
            };
            addEventListener('click', ({target}) => clicks.push(target.textContent));
            put('first'); 0)");
        EXPECT_TRUE(waitUntil([&] { return !window.host().dragOverlay().isVisible(); }));
    }

    void goTo(QPoint place)
    {
        evaluate(window.host(), "__quillfernNativeHover(false, 0, 0)");
        movePointer(place);
        EXPECT_TRUE(waitForPage(window.host(), "b.hasAttribute('data-native-hover')"));
    }
    // Whether a click on the spot counts. One beside it always does, and tells that it has been
    // dealt with.
    bool takesClick(QPoint place)
    {
        evaluate(window.host(),
            "clicks.length = 0; window.isThrough = false;"
            "onclick = ({clientY}) => isThrough = clientY > 200; 0");
        input({"mousemove", QString::number(place.x() + 2), QString::number(place.y()), "click",
            "1"});
        goTo(place + QPoint(0, 150));
        input({"click", "1"});
        EXPECT_TRUE(waitForPage(window.host(), "isThrough"));
        return evaluate(window.host(), "clicks.length") == 2;
    }

    const QPoint spot = panel.topLeft() + QPoint(100, 100);
};

TEST_F(StillPointerTest, WhatHasJustComeBelowItTakesNoClick)
{
    const auto script = [this](const char* text) {
        return [this, text] { evaluate(window.host(), QString(text) + "; 0"); };
    };
    const auto waitForSight = [this] {
        EXPECT_TRUE(waitForPage(window.host(), "!('unseen' in document.documentElement.dataset)"));
    };
    const struct {
        const char* name;
        std::function<void()> change;
        bool takesClick;
    } cases[] = {
        {"nothing", [] {}, true},
        {"what the button holds", script("b.lastChild.textContent = 'news'"), true},
        {"another button", script("put('first')"), false},
        {"other words", script("b.firstChild.data = 'second'"), false},
        {"the page comes into sight",
            [&] {
                window.host().setContentsVisible(false);
                window.host().setContentsVisible(true);
                waitForSight();
            },
            false},
        {"the window moves a little", [&] { window.setPanelGeometry(panel.translated(20, 0)); },
            true},
        {"the window comes from elsewhere",
            [&] {
                window.setPanelGeometry(panel.translated(400, 0));
                EXPECT_TRUE(waitForColor(spot, "steelblue"));
                window.setPanelGeometry(panel);
                EXPECT_TRUE(waitForColor(inside, "#f1f0e9"));
            },
            false},
    };
    for (const auto& each : cases) {
        goTo(spot);
        each.change();
        EXPECT_EQ(takesClick(spot), each.takesClick) << each.name;
    }
}

TEST_F(StillPointerTest, ASecondClickDoesNotReachTheWindowThatTheFirstUncovers)
{
    struct : PanelWindow {
        void paintEvent(QPaintEvent*) override { QPainter(this).fillRect(rect(), Qt::red); }
        void mouseReleaseEvent(QMouseEvent*) override { hide(); }
    } cover;
    cover.setPanelGeometry(panel);
    cover.show();
    ASSERT_TRUE(waitForColor(spot, "red"));
    clickAt(spot);
    ASSERT_TRUE(waitUntil([&] { return colorAt(spot) != "red"; }));
    EXPECT_FALSE(takesClick(spot));
}

TEST_F(WebPanelWindowTest, AFieldsMenuIsInTheProgramsLanguageAndWorks)
{
    StringTable texts(std::map<QString, QString>{{"Paste", "貼上"}});
    QCoreApplication::installTranslator(&texts);
    QGuiApplication::clipboard()->setText("pasted");
    pressAt(panel.topLeft() + pointOf(window.host(), textField), {"click", "3"});
    ASSERT_TRUE(waitUntil([] { return QApplication::activePopupWidget(); }));
    const auto& menu = dynamic_cast<const QMenu&>(*QApplication::activePopupWidget());
    const auto actions = menu.actions();
    const auto paste = std::ranges::find(actions, QString("貼上"), &QAction::text);
    ASSERT_NE(paste, actions.end());
    EXPECT_FALSE(actions.front()->isEnabled()) << "nothing to undo";
    clickAt(menu.mapToGlobal(menu.actionGeometry(*paste).center()));
    EXPECT_TRUE(waitUntil([&] { return field() == "pasted"; }));
}

// Its list of words opens there.
TEST_F(WebPanelWindowTest, AnInputMethodKnowsWhereTheCaretIsThoughThePageWasOutOfSight)
{
    click(textField, panel.topLeft());
    ASSERT_TRUE(waitUntil([&] { return hasFocus(textField); }));
    WebPanelHost& host = window.host();
    host.setContentsVisible(false);
    host.takeFocus(Qt::OtherFocusReason);
    host.setContentsVisible(true);
    EXPECT_TRUE(waitUntil([&] { return host.webView().y() == 0; }));
    const QRectF caret = QGuiApplication::inputMethod()->cursorRectangle();
    EXPECT_NEAR(caret.center().y(), pointOf(host, textField).y(), 10);
}

TEST_F(WebPanelWindowTest, IsNotZoomedByTheWheel)
{
    movePointer(inside);
    input({"keydown", "ctrl", "click", "4", "click", "4", "keyup", "ctrl"});
    click("document.querySelector('.head .tool')", panel.topLeft()); // comes after the wheel
    EXPECT_TRUE(waitUntil([&] { return controller.lastAction() == "sample/close"; }));
    EXPECT_EQ(window.host().webView().zoomFactor(), 1);
}

TEST_F(WebPanelWindowTest, HoverFollowsWhenTheWindowMovesBelowAStillPointer)
{
    const QString tool = "document.querySelector('.head .tool')";
    const QPoint place = pointOf(window.host(), tool);
    const auto waitForHover = [&](const char* state) {
        return waitForPage(window.host(), tool + ".hasAttribute('data-native-hover') === " + state);
    };
    movePointer(inside);
    movePointer(panel.topLeft() + place);
    EXPECT_TRUE(waitForHover("true"));
    window.setPanelGeometry(panel.translated(0, -100));
    EXPECT_TRUE(waitForHover("false"));
    window.setPanelGeometry(panel);
    EXPECT_TRUE(waitForHover("true"));
    window.hide();
    EXPECT_TRUE(waitForHover("false"));
    window.show();
    EXPECT_TRUE(waitForHover("true"));
}

TEST_F(WebPanelWindowTest, StaysAboveOtherWindowsAndOnEveryDesktop)
{
    clickAt({20, 700}); // brings the other window to the front
    EXPECT_TRUE(waitUntil([&] { return !window.isActiveWindow(); }));
    EXPECT_TRUE(waitForColor(inside, "#f1f0e9"));

    for (const char* desktop : {"1", "0"}) {
        input({"set_desktop", desktop});
        EXPECT_TRUE(waitForColor({20, 700}, *desktop == '1' ? "black" : "steelblue"));
        EXPECT_TRUE(waitForColor(inside, "#f1f0e9"));
        window.hide();
        window.show();
    }
}

struct BorrowedKeyboardTest : WebPanelWindowTest {
    BorrowedKeyboardTest() : WebPanelWindowTest(Keyboard::Borrowed) { }
};

TEST_F(BorrowedKeyboardTest, StaysWithOthersExceptWhileSomebodyTypesIntoTheWindow)
{
    clickAt({20, 700});
    EXPECT_TRUE(waitForColor(inside, "#f1f0e9"));
    const auto goesBelow = [this](const char* text) {
        input({"type", QString(text) + "\n"});
        return waitUntil([&] { return textBelow().endsWith(QByteArray(text) + "\n"); });
    };
    const auto writeInField = [this](const QString& text) {
        click(textField, panel.topLeft());
        EXPECT_TRUE(waitUntil([this] { return window.isActiveWindow(); })); // the caret is there
        input({"type", text});
        EXPECT_TRUE(waitUntil([&] { return field().endsWith(text); })) << field().toStdString();
    };

    input({"type", "o"});
    click(button, panel.topLeft());
    EXPECT_TRUE(waitUntil([&] { return controller.lastAction() == "sample/press"; }));
    EXPECT_TRUE(goesBelow("ne"));
    EXPECT_EQ(textBelow(), "one\n");

    writeInField("two");
    input({"key", "Escape"});
    EXPECT_TRUE(waitUntil([&] { return !window.isActiveWindow(); }));
    EXPECT_TRUE(goesBelow("three"));

    writeInField("four");
    input({"key", "Tab"});
    EXPECT_TRUE(waitForPage(window.host(), "document.activeElement?.type === 'submit'"));
    EXPECT_TRUE(window.isActiveWindow());
    clickAt(inside); // beside everything
    evaluate(window.host(), textField + ".remove(); 0");
    input({"type", "not below\n"});
    EXPECT_TRUE(window.isActiveWindow());
    clickAt({20, 700});
    EXPECT_TRUE(goesBelow("five"));
    EXPECT_EQ(textBelow(), "one\nthree\nfive\n");
}

TEST_F(WebPanelWindowTest, ShowsItsPaperWhereThePageIsNotPaintedYet)
{
    Process picom;
    for (const bool isComposed : {false, true}) {
        if (isComposed) {
            picom.start("picom", {"--config", "/dev/null", "--backend", "xrender"});
            EXPECT_TRUE(waitUntil([&] { return engine.compositor().isRunning(); }));
        }
        WebPanelWindow unpainted(engine, "none", controller.page);
        unpainted.setPanelGeometry({20, 20, 300, 100});
        unpainted.show();
        EXPECT_TRUE(waitForColor({25, 60}, "#f1f0e9"));
        controller.appearance.setMode(QuillfernAppearanceMode::VitesseDarkSoft);
        EXPECT_TRUE(waitForColor({25, 60}, "#222222"));
        controller.appearance.setMode(QuillfernAppearanceMode::VitesseLightSoft);
        EXPECT_TRUE(waitForColor({12, 60}, "steelblue"));
        EXPECT_TRUE(waitForColor({21, 21}, isComposed ? "steelblue" : "#f1f0e9"));
    }
}

// The window manager is still placing the window when it is moved.
TEST_F(WebPanelWindowTest, StandsWhereItWasMovedLast)
{
    ASSERT_TRUE(waitForColor(inCorner, "#f1f0e9")); // openbox loses one that it first meets hidden
    const QRect moved(100, 500, 400, 200);
    for (int time = 0; time < 10; ++time) {
        window.hide();
        window.setPanelGeometry(panel);
        window.show();
        window.setPanelGeometry(moved);
        EXPECT_TRUE(waitForColor(moved.topRight() + QPoint(-30, 100), "#f1f0e9"));
        EXPECT_TRUE(waitForColor(panel.topRight() + QPoint(-30, 30), "steelblue"));
        EXPECT_TRUE(waitUntil([&] { return window.panelGeometry() == moved; }));
    }
}
