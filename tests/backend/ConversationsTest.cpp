#include "BackendFixture.h"

#include "backend/ProjectIntakeClient.h"
#include "backend/WorkingSessionSummaryClient.h"

namespace {

class ProjectIntakeTest : public BackendTest {
protected:
    const ProjectIntakeClient client{backend};
};

class WorkingSessionSummaryTest : public BackendTest {
protected:
    const WorkingSessionSummaryClient client{backend};
};

TEST_F(ProjectIntakeTest, SendsTheConversationAndReadsTheNextTurn)
{
    const auto send = [this](std::stop_token stop) {
        return client.sendProjectIntakeTurn(
            {{ProjectIntakeTurn::Role::Assistant, " What?"},
                {ProjectIntakeTurn::Role::User, QString(1500, 'a')}},
            {{"goal", "blog"}, {"level", std::nullopt}}, true, std::nullopt,
            GeminiResolvedResponseLanguage::English, stop);
    };
    answer(R"({"updated_slots":{"level":null},"resolved_project":null,"assistant_message":"And?",
        "suggested_chips":[{"title":"A","text":"a"}],"ready":false})");
    EXPECT_EQ(runTask(send),
        (ProjectIntakeTurnResult{{{"level", std::nullopt}}, std::nullopt, "And?", {{"A", "a"}}}));

    const Json sent = asked.json();
    EXPECT_EQ(sent["turns"][0].dump(), R"({"role":"assistant","text":" What?"})");
    EXPECT_EQ(sent["turns"][1]["text"].get<std::string>().size(), 1000);
    EXPECT_EQ(sent["slots"].dump(), R"({"goal":"blog","level":null})");
    EXPECT_EQ(sent["metadata"].size(), 3);
    EXPECT_EQ(asked.header("Authorization"), "");

    answer(R"({"updated_slots":{},"assistant_message":"And?","suggested_chips":[]})");
    EXPECT_EQ(failureOf(send), unreadable);
}

TEST_F(ProjectIntakeTest, TellsNoMoreThanTheStatusAndTheCode)
{
    answer(R"({"code":"busy","upstream_status":503})", 500);
    try {
        runTask([this](std::stop_token stop) {
            return client.sendProjectIntakeTurn(
                {}, {}, false, "", GeminiResolvedResponseLanguage::English, stop);
        });
        FAIL();
    } catch (const ProjectPlanClientError& error) {
        EXPECT_EQ(
            BackendFailure(error), (BackendFailure{500, QString::fromUtf8(reply.body), "busy"}));
    }
}

TEST_F(WorkingSessionSummaryTest, IsAskedWithTheSessionAndNeverEmpty)
{
    WorkingSessionSummaryRequest session{.durationText = "5 minutes", .metadata = {{"a", "b"}}};
    const auto summarize = [&](std::stop_token stop) {
        return client.summarize(session, "token", stop);
    };
    answer(R"({"titleText":" ","summaryText":" Built a blog "})");
    EXPECT_EQ(runTask(summarize),
        (GeminiLiveSessionSummary{.titleText = "Session summary", .summaryText = "Built a blog"}));
    EXPECT_EQ(asked.json()["durationText"], "5 minutes");
    EXPECT_FALSE(asked.json().contains("liveContextSupplement"));

    session.liveContextSupplement = {.visualContextNotes = {"An editor"}};
    answer(R"({"titleText":"Only a title"})");
    EXPECT_EQ(failureOf(summarize), "Session summary did not include displayable content.");
    EXPECT_EQ(asked.json()["liveContextSupplement"]["visualContextNotes"][0], "An editor");

    answer(R"({"summaryText":"A blog","profileFacts":[
        {"id":"a","key":"Job","value":"Baker","updated_at":"2026-01-02T03:04:05.678Z"}]})");
    EXPECT_EQ(
        runTask(summarize).profileFacts.at(0).updatedAt, parseDate("2026-01-02T03:04:05.678Z"));
}

}
