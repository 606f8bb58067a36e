#include "analytics/QuillfernAnalytics.h"

#include "app/UserDefaultsKeyCatalog.h"
#include "service/HttpService.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {

Configuration givenConfiguration()
{
    Configuration configuration;
    configuration.version = "1.2";
    configuration.build = "34";
    return configuration;
}

class Analytics : public testing::Test {
protected:
    Analytics()
    {
        const auto keep = [this](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
            received.emplace_back(request.path, request.json());
            co_return ServiceReply::json(Json::object());
        };
        service.route("POST", "/events", keep);
        service.route("POST", "/persons", keep);
        configuration.analytics = QUrl(QString("http://127.0.0.1:%1").arg(service.listen(0)));
        configuration.analyticsToken = " token ";
    }

    void waitFor(size_t count)
    {
        EXPECT_TRUE(waitUntil([&] { return received.size() >= count; }));
        EXPECT_EQ(received.size(), count);
    }

    HttpService service;
    std::vector<std::pair<QString, Json>> received;
    Configuration configuration = givenConfiguration();
    Settings settings;
    QuillfernClientContext context{settings, configuration};
    HttpClient http;
    QuillfernAnalytics analytics{context, http};
};

TEST_F(Analytics, SendsCleanEventsInTheirOrder)
{
    analytics.configureIfNeeded({}, configuration);
    analytics.capture("  ");
    analytics.capture(" " + QString(200, 'e'),
        {{"app_version", "other"}, {" key ", " text "}, {" ", 1}, {"blank", " "}, {"yes", true},
            {"nan", std::nan("")}, {"half", 0.5}, {"list", Json::array()}, {"none", nullptr}});
    analytics.captureListeningToggled(true, "handsFree", "bar");
    waitFor(2);

    EXPECT_EQ(received[0].first, "/events");
    EXPECT_EQ(received[0].second,
        (Json{{"token", "token"}, {"distinct_id", context.clientInstanceID().toStdString()},
            {"event", std::string(120, 'e')},
            {"properties",
                {{"app_version", "other"}, {"app_build", "34"}, {"build_channel", "release"},
                    {"key", "text"}, {"yes", true}, {"half", 0.5}}}}));
    EXPECT_EQ(received[1].second["event"], "listening_toggled");
}

TEST_F(Analytics, EventsBelongToTheUserUntilTheSignOut)
{
    analytics.configureIfNeeded({}, configuration);
    analytics.identify(" ", "nobody@quillfern.example");
    analytics.identify(" user-1 ", " a@quillfern.example ");
    analytics.capture("signed_in");
    analytics.reset();
    analytics.capture("signed_out");
    waitFor(3);
    EXPECT_EQ(received[0].first, "/persons");
    EXPECT_EQ(received[0].second["distinct_id"], "user-1");
    EXPECT_EQ(received[0].second["properties"]["email"], "a@quillfern.example");
    EXPECT_EQ(received[1].second["distinct_id"], "user-1");
    EXPECT_EQ(received[2].second["distinct_id"], context.clientInstanceID().toStdString());
}

TEST_F(Analytics, WhatFailsIsDroppedAndTheNextEventSent)
{
    service.addRule({.path = "/events", .status = 500});
    service.addRule({.path = "/events", .cutAfterBytes = 0});
    analytics.configureIfNeeded({}, configuration);
    for (const char* name : {"refused", "cut", "kept"}) analytics.capture(name);
    waitFor(2); // a rule with a status answers without the route
    EXPECT_EQ(received.back().second["event"], "kept");
}

TEST_F(Analytics, WithoutATokenNothingHappens)
{
    QProcessEnvironment environment;
    environment.insert("QUILLFERN_ANALYTICS_TOKEN", "$(TOKEN)");
    configuration.analyticsToken = " ";
    analytics.configureIfNeeded(environment, configuration);
    analytics.capture("lost");
    analytics.identify("user", "");
    analytics.reset();
    EXPECT_FALSE(settings.contains(UserDefaultsKeyCatalog::quillfernClientInstanceID));

    configuration.analyticsToken = "configured";
    analytics.configureIfNeeded(environment, configuration);
    analytics.capture("first");
    waitFor(1);
    EXPECT_EQ(received[0].second["token"], "configured") << "an unfilled setting is none";
}

TEST(EventCatalogue, NamesEventsAndLimitsTheirProperties)
{
    const auto ended = QuillfernAnalytics::eventDefinition("gemini_live_session_ended");
    ASSERT_TRUE(ended);
    EXPECT_EQ(ended->canonicalName, "working_session_ended");
    EXPECT_EQ(QuillfernAnalytics::allowedProperties(
                  {{"model", "m"}, {"secret", "s"}, {"end_reason", "r"}}, ended->allowedKeys),
        (Json{{"model", "m"}, {"end_reason", "r"}}));

    const auto failed = QuillfernAnalytics::eventDefinition("project_template_import_failed");
    ASSERT_TRUE(failed);
    EXPECT_EQ(failed->canonicalName, "project_template_import_failed");
    EXPECT_EQ(failed->allowedKeys,
        (std::set<QString>{"error_category", "template_slug", "template_name", "template_category",
            "workflow_id"}));

    EXPECT_FALSE(QuillfernAnalytics::eventDefinition("working_session_ended"));
    EXPECT_FALSE(QuillfernAnalytics::eventDefinition("Beta_Sign_Out"));
}

TEST(ClientContext, TellsOfProviderAndModel)
{
    qputenv("GEMINI_LIVE_THINKING_LEVEL", " deep ");
    Settings settings;
    const QuillfernClientContext context(settings, givenConfiguration());
    const Json base{{"app_version", "1.2"}, {"app_build", "34"}, {"build_channel", "release"}};
    EXPECT_EQ(context.baseEventProperties(), base);

    const Json gemini = context.liveProviderEventProperties(QuillfernLiveProvider::Gemini);
    EXPECT_EQ(gemini["provider"], "gemini");
    EXPECT_EQ(gemini["thinking_level"], "deep");
    qunsetenv("GEMINI_LIVE_THINKING_LEVEL");

    Json metric = base;
    metric.update({{"provider", "openai_realtime"}, {"model", "measured"},
        {"metric_name", "first_audio"}, {"elapsed_ms", 250}});
    EXPECT_EQ(context.analyticsProperties({.provider = QuillfernLiveProvider::OpenAIRealtime,
                  .modelName = "measured",
                  .metricName = "first_audio",
                  .elapsedMilliseconds = 250}),
        metric);
}

TEST(ClientContext, KeepsItsInstanceID)
{
    Settings settings;
    const QString& key = UserDefaultsKeyCatalog::quillfernClientInstanceID;
    settings.set(key, "  ");
    const QuillfernClientContext context(settings);
    const QString created = context.clientInstanceID();
    EXPECT_EQ(created.size(), 36);
    EXPECT_EQ(context.clientInstanceID(), created);
    settings.set(key, " kept ");
    EXPECT_EQ(context.clientInstanceID(), "kept");
    EXPECT_EQ(settings.text(key), " kept ");
}

}
