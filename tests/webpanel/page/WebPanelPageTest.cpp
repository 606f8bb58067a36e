#include "base/JsonText.h"
#include "support/SamplePanel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(WebPanelPage, HidesItsContentsUntilTheyAreUpToDate)
{
    SampleController sample;
    WebPanelEngine engine{PAGES, [](const QUrl&) { }};
    WebPanelHost host{engine, "sample", sample.page};
    host.show();
    host.load();
    ASSERT_TRUE(waitForPage(host, "document.querySelector('.panel')"));
    evaluate(host, R"(
        seen = [];
        new MutationObserver(() => seen.push('waiting' in document.documentElement.dataset))
            .observe(document.documentElement, {attributeFilter: ['data-waiting']}); 0)");

    sample.page.onSending = [&](const Json&) { sample.page.hideUntilDrawn(); };
    sample.state.change([](Json& state) { state["name"] = "Bo"; });
    EXPECT_TRUE(waitForPage(host, "seen.length == 2 && document.body.innerText.includes('Bo')"));
    EXPECT_EQ(evaluate(host, "seen.join()"), "true,false");
}

class WebPanelPageTest : public testing::Test {
protected:
    WebPanelPageTest()
    {
        page.follow(name);
        page.onSending = [this](Json& state) {
            state["added"] = true;
            sent.push_back(state);
        };
    }

    Json ready()
    {
        Json answer;
        page.handleWebPanelAction(
            "ready", {}, WebPanelCompletion([&](const QString& value, const QString&) {
                answer = Json::parse(value.toStdString());
            }));
        return answer;
    }
    static Json state(int version, const char* name)
    {
        return {{"name", name}, {"appearanceMode", "vitesseLightSoft"}, {"locale", "en"},
            {"version", version}, {"added", true}};
    }

    ManualClock clock{QDateTime::currentDateTimeUtc()};
    Settings settings;
    QuillfernAppearanceSettings appearance{settings};
    Published<QString> name{"Ada"};
    std::vector<Json> sent;
    WebPanelPage page{
        "test/state", [this] { return Json{{"name", toJson(name())}}; }, appearance, clock};
    WebPanelEngine engine{PAGES, [](const QUrl&) { }};
    WebPanelHost host{engine, "none", page};
};

TEST_F(WebPanelPageTest, SendsAShortWhileAfterTheFirstOfManyChanges)
{
    host.show();
    name.set("Bo"); // the page hasn't asked yet
    clock.advance(1s);
    EXPECT_THAT(sent, testing::IsEmpty());
    EXPECT_EQ(ready().at("version"), 1);

    name.set("Cy");
    clock.advance(20ms);
    name.set("Di");
    clock.advance(3ms);
    EXPECT_THAT(sent, testing::IsEmpty());
    clock.advance(1ms);
    EXPECT_THAT(sent, ElementsAre(state(2, "Di")));

    name.set("Ed");
    name.set("Di");
    clock.advance(1s);
    EXPECT_EQ(sent.size(), 1u);

    appearance.setMode(QuillfernAppearanceMode::VitesseDarkSoft);
    clock.advance(24ms);
    EXPECT_EQ(sent.back().at("appearanceMode"), "vitesseDarkSoft");
    EXPECT_EQ(ready().at("version"), 4);
}

TEST_F(WebPanelPageTest, AHiddenPageGetsItsStateWhenItShows)
{
    ready();
    name.set("Bo");
    clock.advance(1s);
    EXPECT_THAT(sent, testing::IsEmpty());
    host.show();
    EXPECT_THAT(sent, ElementsAre(state(2, "Bo")));

    name.set("Cy");
    host.hide();
    clock.advance(1s);
    EXPECT_EQ(sent.size(), 1u);
    page.sendNow();
    EXPECT_EQ(sent.back(), state(3, "Cy"));
}

TEST_F(WebPanelPageTest, ShowsItsContentsAgainWhenThePageConfirmsOrStaysSilent)
{
    host.show();
    host.load();
    EXPECT_TRUE(waitForPage(host, "document.querySelector('#root')"));
    const auto isHidden = [this] {
        return evaluate(host, "'waiting' in document.documentElement.dataset").toBool();
    };
    const auto confirm = [this](const Json& version) {
        page.handleWebPanelAction("contentReady", {{"version", version}},
            WebPanelCompletion([](const QString&, const QString&) { }));
    };
    const auto sendHidden = [this](const char* next) {
        page.onSending = [this](const Json&) { page.hideUntilDrawn(); };
        name.set(next);
        page.sendNow();
    };
    ready(); // version 1
    sendHidden("Bo");
    EXPECT_TRUE(isHidden());
    confirm(1);
    confirm("two");
    EXPECT_TRUE(isHidden());
    confirm("2");
    EXPECT_FALSE(isHidden());

    sendHidden("Cy");
    clock.advance(200ms);
    sendHidden("Di");
    clock.advance(349ms);
    EXPECT_TRUE(isHidden());
    clock.advance(1ms);
    EXPECT_FALSE(isHidden());
}

TEST_F(WebPanelPageTest, SendsPreparedPartsAsTheyAre)
{
    host.show();
    page.setPart("sessions", R"([{"id": 1}])");
    EXPECT_EQ(ready().at("sessions"), Json::parse(R"([{"id": 1}])"));
    page.setPart("sessions", "[]");
    clock.advance(24ms);
    EXPECT_EQ(sent.size(), 1u);
    EXPECT_EQ(ready().at("sessions"), Json::array());
}

TEST_F(WebPanelPageTest, ThePageWaitsForExpectedParts)
{
    host.show();
    page.expectPart("sessions");
    std::vector<Json> answers;
    page.handleWebPanelAction("ready", {},
        WebPanelCompletion(
            [&](const QByteArray& value, const QString&) { answers.push_back(parseJson(value)); }));
    EXPECT_TRUE(answers.empty());
    page.setPart("sessions", "[]");
    ASSERT_EQ(answers.size(), 1);
    EXPECT_EQ(answers[0].at("sessions"), Json::array());
}

TEST(WebPanelPage, HandsLongPartsOverOnce)
{
    SampleController sample;
    WebPanelEngine engine{PAGES, [](const QUrl&) { }};
    WebPanelHost host{engine, "sample", sample.page};
    const auto steps = [](const char* title) {
        const Json step = {{"status", "pending"}, {"title", std::string(150'000, 'x') + title}};
        return jsonText(Json::array({step}));
    };
    sample.page.setPart("long", steps("one"));
    host.show();
    host.load();
    ASSERT_TRUE(waitForPage(host, "document.querySelector('.panel')"));
    evaluate(host, R"(
        seen = [];
        const receive = __quillfern.receive;
        __quillfern.receive = (message) => { seen.push(message.payload); receive(message); }; 0)");
    const auto seenParts = [&](int count) {
        EXPECT_TRUE(waitForPage(host, "seen.length == " + QString::number(count)));
        return evaluate(host, "seen.map(({long}) => long[0].title.slice(150000)).join()");
    };

    sample.state.change([](Json& state) { state["name"] = "Bo"; });
    EXPECT_EQ(seenParts(1), "one");
    // The same object, not a copy that came again
    sample.state.change([](Json& state) { state["name"] = "Cy"; });
    EXPECT_EQ(seenParts(2), "one,one");
    EXPECT_EQ(evaluate(host, "seen[0].long === seen[1].long"), true);
    sample.page.setPart("long", steps("two"));
    EXPECT_EQ(seenParts(3), "one,one,two");

    sample.page.setPart("steps", steps("three"));
    const QString isShown = "document.querySelector('.sheet')?.innerText.includes('xthree')";
    EXPECT_TRUE(waitForPage(host, isShown));
    evaluate(host, "isFirst = true");
    host.load(); // as after a crash
    EXPECT_TRUE(waitForPage(host, "!window.isFirst && " + isShown));
}
