#include "webpanel/PageRequests.h"
#include "live/values/LiveProvider.h"
#include "support/SamplePanel.h"

#include <gtest/gtest.h>

TEST(PageRequests, ReadsWhatPagesSendWithoutConverting)
{
    const Json payload = {{"text", "1"}, {"number", 2}, {"fraction", 3.7}, {"huge", 1e300},
        {"zero", 0.0}, {"flag", true}, {"none", nullptr}, {"provider", "gemini"}};
    EXPECT_EQ(textIn(payload, "text"), "1");
    EXPECT_EQ(textIn(payload, "number"), std::nullopt);
    EXPECT_EQ(numberIn(payload, "text"), std::nullopt);
    EXPECT_EQ(numberIn(payload, "number"), 2);
    EXPECT_EQ(wholeNumberIn(payload, "text"), std::nullopt);
    EXPECT_EQ(wholeNumberIn(payload, "fraction"), 3);
    EXPECT_EQ(wholeNumberIn(payload, "huge"), std::nullopt);
    EXPECT_EQ(flagIn(payload, "text"), std::nullopt);
    EXPECT_EQ(flagIn(payload, "number"), true);
    EXPECT_EQ(flagIn(payload, "zero"), false);
    EXPECT_EQ(flagIn(payload, "flag"), true);
    EXPECT_EQ(flagIn(payload, "none"), std::nullopt);
    EXPECT_EQ(
        namedValueIn<QuillfernLiveProvider>(payload, "provider"), QuillfernLiveProvider::Gemini);
    EXPECT_EQ(namedValueIn<QuillfernLiveProvider>(payload, "text"), std::nullopt);
}

TEST(PageRequests, OpensOnlyWebPagesAndFollowsTheHeightOfTheContents)
{
    std::vector<QString> opened;
    const WebPanelEngine engine(PAGES, [&](const QUrl& url) { opened.push_back(url.toString()); });
    SampleController sample;
    answerTextActions(sample.page, engine);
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
        post("openLink", {{"url", url}});
    post("openLink", {{"url", 7}});
    post("openLink", Json::object());
    EXPECT_EQ(opened,
        (std::vector<QString>{
            "https://example.org/a", "http://example.org/b", "https://example.org"}));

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
