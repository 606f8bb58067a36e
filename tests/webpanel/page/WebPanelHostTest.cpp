#include "support/SamplePanel.h"
#include "support/WrittenLog.h"

#include <QDir>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <signal.h>

class WebPanelHostTest : public testing::Test {
protected:
    WebPanelHostTest()
    {
        host.resize(352, 412);
        host.show();
        host.load();
        EXPECT_TRUE(waitForPage(host, "document.querySelector('.panel')"));
    }

    // How the page's post of `message`, a JavaScript value, turns out.
    QString outcomeOf(const QString& message)
    {
        evaluate(host,
            "window.outcome = null;"
            "webkit.messageHandlers.quillfern.postMessage("
                + message
                + ").then(value => { outcome = JSON.stringify(value); },"
                  "error => { outcome = error.message; }); 0");
        EXPECT_TRUE(waitForPage(host, "outcome !== null")) << message.toStdString();
        return evaluate(host, "outcome").toString();
    }

    void click(const QString& element)
    {
        QWidget* target = host.childAt(pointOf(host, element));
        ASSERT_TRUE(target);
        QTest::mouseClick(target, Qt::LeftButton, {}, pointOf(host, element));
    }

    std::vector<QUrl> opened;
    WebPanelEngine engine{PAGES, [this](const QUrl& url) { opened.push_back(url); }};
    std::unique_ptr<SampleController> controller = std::make_unique<SampleController>();
    WebPanelHost host{engine, "sample", controller->page};
};

TEST_F(WebPanelHostTest, APageShowsItsStateAndAsksForActions)
{
    EXPECT_TRUE(evaluate(host, "document.body.innerText").toString().contains("Hello, Ada"));
    EXPECT_EQ(evaluate(host, "document.documentElement.dataset.theme"), "light");

    click("document.querySelector('.button.main')");
    EXPECT_TRUE(
        waitForPage(host, "document.querySelector('.toast')?.innerText == 'Pressed 7 times'"));
    EXPECT_EQ(controller->actions.back(), std::pair(QString("sample/press"), Json{{"words", ""}}));

    click("document.querySelectorAll('.actions .button')[1]");
    EXPECT_TRUE(waitForPage(host,
        "document.querySelector('.failed')?.innerText"
        " == 'Unknown web panel action: sample/unheard-of'"));

    host.sendMessage("sample/state",
        {{"version", 3}, {"appearanceMode", "vitesseDarkSoft"}, {"locale", "zh-Hant-TW"},
            {"name", "小\u2028明"}});
    EXPECT_TRUE(waitForPage(host, "document.body.innerText.includes('小\\u2028明，你好')"));
    EXPECT_EQ(evaluate(host, "document.documentElement.dataset.theme"), "dark");
    EXPECT_EQ(evaluate(host, "document.documentElement.lang"), "zh-Hant-TW");
    // Chinese has taller lines, for which a field of one line must not show a scroll bar.
    const QString field = "document.querySelector('textarea')";
    EXPECT_EQ(evaluate(host, field + ".scrollHeight"), evaluate(host, field + ".clientHeight"));
}

TEST_F(WebPanelHostTest, AnswersEveryMessage)
{
    const QString malformed = "Malformed web panel message";
    const struct {
        QString message;
        QString outcome;
        std::optional<std::pair<QString, Json>> action;
    } cases[] = {
        {"{type: 'sample/close'}", "{}", std::pair("sample/close", Json::object())},
        {"{type: 'sample/close', payload: [1, 2]}", "{}",
            std::pair("sample/close", Json::object())},
        {"{type: 'sample/press', payload: {a: [null]}}", R"({"count":7})",
            std::pair("sample/press", Json{{"a", {nullptr}}})},
        {"{type: 'DragRegions'}", "Unknown web panel action: DragRegions", {}},
        {"{payload: {}}", malformed, {}},
        {"{type: 4}", malformed, {}},
        {"'sample/close'", malformed, {}},
        {"undefined", malformed, {}},
    };
    for (const auto& [message, outcome, action] : cases) {
        controller->actions.clear();
        EXPECT_EQ(outcomeOf(message), outcome) << message.toStdString();
        if (action)
            EXPECT_THAT(controller->actions, testing::ElementsAre(*action));
        else
            EXPECT_THAT(controller->actions, testing::IsEmpty());
    }

    controller.reset();
    EXPECT_EQ(outcomeOf("{type: 'sample/close'}"), malformed);
    EXPECT_EQ(outcomeOf("{type: 'dragRegions'}"), "{}"); // needs no controller
}

TEST_F(WebPanelHostTest, ComesIntoSightOncePaintedInItsNewSizeAndState)
{
    evaluate(host, R"(
        const sheet = document.createElement('div');
        sheet.style.cssText = 'position: fixed; inset: 0; transition: background 5s';
        document.body.append(sheet);
        let red = 0;
        const paint = () => sheet.style.background = `rgb(${red}, ${innerWidth % 256}, 0)`;
        addEventListener('resize', paint);
        __quillfern.receive = (message) => { red = message.payload.red; paint(); }; 0)");
    const auto comesBackWith = [this](int red) {
        EXPECT_TRUE(waitUntil([this] { return host.webView().y() == 0; }));
        const QPoint corner(host.width() - 1, host.height() - 1);
        const QImage last = host.webView().grab(QRect(corner, corner)).toImage();
        EXPECT_EQ(last.pixelColor(0, 0).name(), QColor(red, host.width() % 256, 0).name());
    };
    for (int red = 1; red <= 20; ++red) {
        host.setContentsVisible(false);
        host.resize(300 + red * 10, red % 2 ? 600 : 80);
        host.sendMessage("paint", {{"red", red}});
        host.setContentsVisible(true);
        comesBackWith(red);
    }
    host.hide();
    host.sendMessage("paint", {{"red", 200}});
    host.show();
    EXPECT_NE(host.webView().y(), 0);
    comesBackWith(200);
}

TEST_F(WebPanelHostTest, IsSilentOnceTornDown)
{
    struct SlowController : WebPanelActionHandler {
        std::vector<WebPanelCompletion> completions;
        void handleWebPanelAction(
            const QString&, const Json&, const WebPanelCompletion& completion) override
        {
            completions.push_back(completion);
        }
    } slow;
    auto other = std::make_unique<WebPanelHost>(engine, "sample", slow);
    other->load();
    ASSERT_TRUE(waitUntil([&] { return slow.completions.size() == 1; })); // "ready"

    other->tearDown();
    other->tearDown();
    slow.completions[0].succeed(controller->state());
    evaluate(*other, "webkit.messageHandlers.quillfern.postMessage({type: 'late'}); 0");
    EXPECT_FALSE(evaluate(*other, "document.querySelector('.panel') !== null").toBool());
    EXPECT_EQ(slow.completions.size(), 1u);

    other.reset();
    slow.completions[0].succeed();
}

TEST_F(WebPanelHostTest, HandsLongTextsOverByAnAddressThatServesThemOnce)
{
    const std::string many(300'000, 'x');
    const auto lengthOfName = [&] {
        return evaluate(host, "document.querySelector('.title').innerText.length").toInt();
    };
    const int ofWords = lengthOfName() - 3; // without "Ada"
    controller->state.change([&](Json& state) { state["name"] = many; });
    EXPECT_TRUE(waitUntil([&] { return lengthOfName() == int(many.size()) + ofWords; }));

    controller->page.onRequest(
        "sample/long", [&](const Json&, const WebPanelCompletion& completion) {
            completion.succeed({{"name", many + "ö"}});
        });
    EXPECT_EQ(outcomeOf("{type: 'sample/long'}").size(), int(many.size()) + 12);

    // The host forgets what nobody fetches.
    LongTexts& texts = engine.longTexts();
    const QString address = texts.addressFor("[]", &host);
    const QString other = texts.addressFor("[]", this);
    host.tearDown();
    EXPECT_FALSE(texts.take(address));
    EXPECT_TRUE(texts.take(other));
    EXPECT_FALSE(texts.take(other));
}

TEST_F(WebPanelHostTest, APageWhoseProcessDiesIsLoadedAgainAFewTimes)
{
    WindowDragRegionView& overlay = host.dragOverlay();
    const auto comesBack = [&] { return waitUntil([&] { return overlay.isVisible(); }); };
    EXPECT_TRUE(comesBack());
    const QWebEnginePage* last = nullptr;
    const WrittenLog log;
    for (int death = 1; death <= 4; ++death) {
        last = host.webView().page();
        overlay.setRegions({}, {}); // until a page reports its own
        QSignalSpy deaths(host.webView().page(), &QWebEnginePage::renderProcessTerminated);
        kill(pid_t(host.webView().page()->renderProcessPid()), SIGKILL);
        ASSERT_TRUE(waitUntil([&] { return deaths.size() == 1; }));
        if (death < 4) EXPECT_TRUE(comesBack()) << death;
    }
    QCoreApplication::processEvents();
    EXPECT_EQ(log.count("has crashed"), 4);
    EXPECT_EQ(host.webView().page(), last) << "it isn't replaced any more";
    host.hide();
    host.show(); // somebody tries again
    EXPECT_TRUE(comesBack());
}

TEST_F(WebPanelHostTest, APageThatIsNotOursCanNeitherBeReachedNorDriveTheProgram)
{
    const QString address = host.webView().url().toString();
    for (const QString target : {"https://example.com/", "file:///etc/passwd", "data:text/html,x",
             "app://elsewhere/index.html", "mailto:a@example.com"}) {
        evaluate(host, "location.href = '" + target + "'; 0");
        EXPECT_EQ(outcomeOf("{type: 'sample/close'}"), "{}");
        EXPECT_EQ(host.webView().url().toString(), address);
    }

    evaluate(host,
        "document.body.append(Object.assign(document.createElement('iframe'),"
        "{src: 'app://webui/index.html?surface=sample'})); 0");
    EXPECT_EQ(outcomeOf("{type: 'sample/close'}"), "{}");
    EXPECT_FALSE(evaluate(host, "Boolean(frames[0].webkit)").toBool());

    // Calls the bridge's method by the channel's own protocol.
    const auto sendRaw = [this] {
        controller->actions.clear();
        evaluate(host, R"(
            window.isAnswered = false;
            qt.webChannelTransport.onmessage = () => { isAnswered = true; };
            qt.webChannelTransport.send(JSON.stringify({type: 6, object: 'bridge', id: 1,
                method: 'post', args: [1, '{"type": "sample/close"}']}));
            0)");
        EXPECT_TRUE(waitForPage(host, "isAnswered"));
    };
    sendRaw();
    EXPECT_EQ(controller->actions.size(), 1u);
    // Chromium never asks about this address, and the page there still has the channel.
    evaluate(host, "location.href = 'about:blank'; 0");
    ASSERT_TRUE(waitUntil([&] { return host.webView().url() == QUrl("about:blank"); }));
    sendRaw();
    EXPECT_TRUE(controller->actions.empty());
    EXPECT_TRUE(opened.empty());
}

TEST_F(WebPanelHostTest, OnlyTheUserOpensLinksInTheBrowser)
{
    evaluate(host,
        "open('https://example.com/scripted');"
        "document.querySelector('a').click(); 0");
    EXPECT_EQ(outcomeOf("{type: 'sample/close'}"), "{}");
    EXPECT_TRUE(opened.empty());

    evaluate(host, "document.querySelector('a').href = 'file:///etc/passwd'; 0");
    click("document.querySelector('a')");
    evaluate(host, "document.querySelector('a').href = 'https://example.com/more'; 0");
    click("document.querySelector('a')");
    EXPECT_TRUE(waitUntil([&] { return !opened.empty(); }));
    EXPECT_THAT(opened, testing::ElementsAre(QUrl("https://example.com/more")));
}

TEST_F(WebPanelHostTest, TheHeadMovesTheWindowAndItsButtonsStayClickable)
{
    WindowDragRegionView& overlay = host.dragOverlay();
    ASSERT_TRUE(waitUntil([&] { return overlay.isVisible(); }));
    const QPoint title = pointOf(host, "document.querySelector('h1')");
    EXPECT_EQ(host.childAt(title), &overlay);

    click("document.querySelector('.head .tool')");
    EXPECT_TRUE(waitUntil([&] { return controller->lastAction() == "sample/close"; }));

    // No window manager moves windows here, so the view does it.
    const QPoint start = host.pos();
    QTest::mousePress(&overlay, Qt::LeftButton, {}, title);
    QTest::mouseMove(&overlay, title + QPoint(30, 20));
    QTest::mouseRelease(&overlay, Qt::LeftButton, {}, title);
    EXPECT_TRUE(waitUntil([&] { return host.pos() == start + QPoint(30, 20); }));
}

TEST_F(WebPanelHostTest, DragRegionsFollowThePage)
{
    const WindowDragRegionView& overlay = host.dragOverlay();
    ASSERT_TRUE(waitUntil([&] { return overlay.isVisible(); })); // the page's own report is in
    outcomeOf(
        "{type: 'dragRegions', payload: {"
        "drag: [{x: 0, y: 0, width: 100.5, height: 40}, {x: 0, y: 0, width: 'wide', height: 9},"
        " {x: 5}, 3, {x: 300, y: 400, width: 1e300, height: 1e300}],"
        "noDrag: [{x: 50, y: 10, width: 20, height: 20}]}}");
    const std::pair<QPoint, bool> cases[] = {{{0, 0}, true}, {{100, 39}, true}, {{101, 0}, false},
        {{0, 40}, false}, {{50, 10}, false}, {{69, 29}, false}, {{70, 29}, true}, {{50, 30}, true},
        {{351, 411}, true}};
    for (const auto& [point, drags] : cases)
        EXPECT_EQ(host.childAt(point) == &overlay, drags) << point.x() << ", " << point.y();

    outcomeOf("{type: 'dragRegions', payload: {drag: [{x: 0, y: 420, width: 99, height: 9}]}}");
    host.resize(352, 500);
    EXPECT_EQ(host.childAt(50, 425), &overlay); // the page reports no region that stays the same

    EXPECT_EQ(outcomeOf("{type: 'dragRegions'}"), "{}");
    EXPECT_TRUE(overlay.dragRects().empty() && overlay.noDragRects().empty());
    EXPECT_NE(host.childAt(0, 0), &overlay);
}

TEST_F(WebPanelHostTest, AnOverlayOfItsOwnDecidesWhereItTakesClicks)
{
    struct Strip : WindowDragRegionView {
        QRegion hitRegion() const override
        {
            return QRegion(0, 0, width(), isWhole ? height() : 24) - regionOf(noDragRects());
        }
        bool isWhole = false;
    };
    auto overlay = std::make_unique<Strip>();
    Strip& strip = *overlay;
    WebPanelHost other(engine, "none", controller->page, std::move(overlay));
    other.resize(100, 100);
    other.show();
    strip.setRegions({}, {{10, 0, 20, 24}});
    const auto hits = [&](int x, int y) { return other.childAt(x, y) == &strip; };
    EXPECT_TRUE(hits(0, 23) && !hits(0, 24) && !hits(10, 5));
    other.resize(300, 100);
    EXPECT_TRUE(hits(299, 23));
    strip.isWhole = true;
    strip.updateHitRegion();
    EXPECT_TRUE(hits(299, 99));
}

TEST_F(WebPanelHostTest, ReplaysThePointerIntoThePage)
{
    host.clearHover(); // the pointer may rest here
    std::vector<bool> reports;
    host.onHoverChanged = [&](bool isInside) { reports.push_back(isInside); };
    evaluate(host, R"(
        document.body.innerHTML = '<div id="root"><div id="a"><div id="b"></div></div></div>';
        a.style.padding = b.style.height = '50px';
        events = [];
        for (const element of [a, b])
            for (const name of ['over', 'out', 'enter', 'leave', 'move'])
                element.addEventListener('pointer' + name, (event) => {
                    if (!event.isTrusted && event.target === element)
                        events.push(element.id + ' ' + name);
                });
        0)");
    const auto pageEvents = [&] {
        const QString events = evaluate(host, "events.splice(0).join(', ')").toString();
        return events.toStdString();
    };
    const auto moveTo = [page = host.childAt(100, 100)](QPoint point) {
        QMouseEvent event(QEvent::MouseMove, point, page->mapToGlobal(point), Qt::NoButton, {}, {});
        QCoreApplication::sendEvent(page, &event);
    };

    moveTo({40, 40});
    EXPECT_EQ(pageEvents(), "a over, a enter, a move");
    moveTo({100, 90});
    EXPECT_EQ(pageEvents(), "a out, b over, b enter, b move");
    EXPECT_EQ(evaluate(host, "document.querySelectorAll('[data-native-hover=true]').length"), 2);
    EXPECT_THAT(reports, testing::ElementsAre(true));
    QTabletEvent pen(QEvent::TabletMove, QPointingDevice::primaryPointingDevice(), {40, 40},
        host.mapToGlobal(QPointF(40, 40)), 0, 0, 0, 0, 0, 0, {}, Qt::NoButton, {});
    QCoreApplication::sendEvent(host.childAt(100, 100), &pen);
    EXPECT_EQ(pageEvents(), "b out, b leave, a over, a move");
    moveTo({100, 90});
    pageEvents();

    host.hide();
    EXPECT_EQ(pageEvents(), "b out, b leave, a leave");
    EXPECT_THAT(reports, testing::ElementsAre(true, false));
}

TEST_F(WebPanelHostTest, TwoFingersOnATouchpadDoNotMagnifyThePage)
{
    QWidget* const target = host.childAt(host.rect().center());
    const QPointingDevice touchpad("touchpad", 1, QInputDevice::DeviceType::TouchPad,
        QPointingDevice::PointerType::Finger, QInputDevice::Capability::Position, 2, 0);
    const QPointF middle = host.rect().center();
    for (const auto& [type, value] :
        {std::pair(Qt::BeginNativeGesture, 0.0), {Qt::ZoomNativeGesture, 0.5},
            {Qt::ZoomNativeGesture, 0.5}, {Qt::EndNativeGesture, 0.0}}) {
        QNativeGestureEvent event(
            type, &touchpad, 2, middle, middle, host.mapToGlobal(middle), value, {});
        QCoreApplication::sendEvent(target, &event);
    }
    evaluate(host, "requestAnimationFrame(() => requestAnimationFrame(() => (isDrawn = true))); 0");
    EXPECT_TRUE(waitForPage(host, "window.isDrawn"));
    EXPECT_EQ(evaluate(host, "visualViewport.scale"), 1);
}

// The folder with the pages, or all of the program, may be moved or built anew.
TEST(WebPanelEngine, KeepsThePagesAsTheyWereAtItsStart)
{
    const QTemporaryDir folder;
    const QString pages = folder.filePath("pages");
    ASSERT_TRUE(QDir().mkpath(pages));
    for (const char* name : {"index.html", "panels.css", "panels.js"})
        ASSERT_TRUE(QFile::copy(QString(PAGES "/") + name, pages + '/' + name));
    WebPanelEngine engine(pages, [](const QUrl&) { });
    SampleController controller;
    for (const bool isMoved : {false, true}) {
        if (isMoved) ASSERT_TRUE(QDir().rename(pages, folder.filePath("elsewhere")));
        WebPanelHost host(engine, "sample", controller.page);
        host.show();
        host.load();
        EXPECT_TRUE(waitForPage(host, "document.querySelector('.panel')"));
    }
}

TEST(NativeHoverScript, WritesThreeDecimalsInEveryLocale)
{
    QLocale::setDefault(QLocale(QLocale::German));
    EXPECT_TRUE(nativeHoverScript(QPointF(12.5, 40)).endsWith("(true, 12.500, 40.000);"));
    EXPECT_TRUE(nativeHoverScript(std::nullopt).endsWith("(false, 0.000, 0.000);"));
    QLocale::setDefault(QLocale::c());
}

TEST_F(WebPanelHostTest, ThePageIsTransparentAroundItsPanel)
{
    QImage picture(host.size(), QImage::Format_ARGB32);
    EXPECT_TRUE(waitUntil([&] {
        picture.fill(Qt::transparent);
        host.render(&picture, {}, {}, QWidget::DrawChildren);
        return picture.pixelColor(176, 100) == QColor("#f1f0e9");
    }));
    EXPECT_EQ(picture.pixelColor(2, 2).alpha(), 0);
}

TEST_F(WebPanelHostTest, AScrollerCanBeSeenWhileSomethingMovesInIt)
{
    evaluate(host,
        "document.querySelector('.body').outerHTML = '<div class=scroll><p class=only-heard></p>"
        "<svg class=frond data-state=listening><path class=pair></path></svg><p></p></div>';"
        "document.querySelector('.pair').setAttribute('d', 'M0 0h9v9');"
        "document.querySelector('.scroll p:last-child').style.cssText ="
        " 'height: 99px; background: #123456'");
    QImage picture(host.size(), QImage::Format_ARGB32);
    EXPECT_TRUE(waitUntil([&] {
        host.render(&picture, {}, {}, QWidget::DrawChildren);
        return picture.pixelColor(176, 150) == QColor("#123456");
    }));
}
