#include "panels/Panel.h"
#include "panels/PageRequests.h"
#include "panels/PanelPlacement.h"
#include "support/SamplePanel.h"

#include <gtest/gtest.h>

TEST(PanelPlacement, KeepsPanelsOnTheScreen)
{
    const QRect screen(100, 30, 1000, 700);
    EXPECT_EQ(centeredIn(screen, {400, 300}), QRect(400, 230, 400, 300));
    EXPECT_EQ(movedInto(screen, {900, 600, 400, 300}), QRect(700, 430, 400, 300));
    EXPECT_EQ(movedInto(screen, {0, 0, 400, 300}), QRect(100, 30, 400, 300));
    EXPECT_EQ(movedInto(screen, {500, 500, 400, 900}), QRect(500, 30, 400, 900));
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

TEST(PageRequests, ReadsWhatPagesSendWithoutConverting)
{
    const Json payload = {
        {"text", "1"}, {"number", 2}, {"zero", 0.0}, {"flag", true}, {"none", nullptr}};
    EXPECT_EQ(textIn(payload, "text"), "1");
    EXPECT_EQ(textIn(payload, "number"), std::nullopt);
    EXPECT_EQ(numberIn(payload, "text"), std::nullopt);
    EXPECT_EQ(numberIn(payload, "number"), 2);
    EXPECT_EQ(flagIn(payload, "text"), std::nullopt);
    EXPECT_EQ(flagIn(payload, "number"), true);
    EXPECT_EQ(flagIn(payload, "zero"), false);
    EXPECT_EQ(flagIn(payload, "flag"), true);
    EXPECT_EQ(flagIn(payload, "none"), std::nullopt);
}

TEST(PageRequests, OpensOnlyWebPagesAndFollowsTheHeightOfTheContents)
{
    std::vector<QString> opened;
    const WebPanelEngine engine(PAGES, [&](const QUrl& url) { opened.push_back(url.toString()); });
    SampleController sample;
    answerOpenSource(sample.page, engine);
    int resized = 0;
    ContentHeight height(400);
    height.follow(
        sample.page, [](double wanted) { return std::max(wanted, 300.0); }, [&] { ++resized; });
    const auto post = [&](const char* type, const Json& payload) {
        int answers = 0;
        sample.page.handleWebPanelAction(type, payload, WebPanelCompletion([&](auto, auto error) {
            EXPECT_EQ(error, "");
            ++answers;
        }));
        EXPECT_EQ(answers, 1);
    };

    for (const char* url : {"https://example.org/a", "http://example.org/b", "HTTPS://example.org",
             "file:///etc/passwd", "mailto:a@example.org", "httpsx://a", ""})
        post("openSource", {{"url", url}});
    post("openSource", {{"url", 7}});
    post("openSource", Json::object());
    EXPECT_EQ(opened, (std::vector<QString>{"https://example.org/a", "http://example.org/b"}));

    struct {
        Json payload;
        int pixels;
        int resized;
    } const cases[] = {
        {{{"height", 400.3}}, 400, 0},
        {{{"height", 400.6}}, 401, 1},
        {{{"height", 10}}, 300, 2},
        {{{"height", "500"}}, 300, 2},
        {Json::object(), 300, 2},
    };
    for (const auto& expected : cases) {
        post("resize", expected.payload);
        EXPECT_EQ(height.pixels(), expected.pixels) << expected.payload;
        EXPECT_EQ(resized, expected.resized);
    }
    height.reset();
    EXPECT_EQ(height.pixels(), 400);
}
