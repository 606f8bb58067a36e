#include "panels/ChallengeState.h"

#include <gtest/gtest.h>

TEST(ChallengeState, TellsHowFarEachChallengeHasCome)
{
    ManualClock clock(QDateTime(QDate(2026, 12, 24), QTime(9, 41)));
    ChallengeMilestoneManager challenges(clock);
    EXPECT_EQ(challengeState(challenges),
        Json::parse(R"({"challenges": [], "activeChallengeID": null})"));

    struct {
        ChallengeStatus status;
        const char* name;
        const char* detail;
        bool isCurrentWork;
    } const cases[] = {
        {ChallengeStatus::Active, "active", "Day 5 / 30 - Week 1 - Setup", true},
        {ChallengeStatus::Paused, "paused", "Paused", true},
        {ChallengeStatus::Completed, "completed", "Completed", false},
        {ChallengeStatus::Archived, "archived", "Archived", false},
        {ChallengeStatus::Abandoned, "abandoned", "Archived", false},
    };
    std::vector<ChallengeRecord> records;
    for (const auto& expected : cases)
        records.push_back({.id = expected.name,
            .title = "A challenge",
            .totalDays = 30,
            .milestones = {{.milestoneNumber = 1, .title = "Setup", .dayStart = 1, .dayEnd = 7}},
            .activeMilestoneNumber = 1,
            .status = expected.status,
            .createdAt = clock.now().addDays(-4),
            .updatedAt = clock.now()});
    records[1].pausedAt = clock.now();
    challenges.loadRecords(records);

    const Json state = challengeState(challenges);
    EXPECT_EQ(state["activeChallengeID"], "active");
    ASSERT_EQ(state["challenges"].size(), std::size(cases));
    for (const Json& challenge : state["challenges"]) {
        const auto& expected = *std::ranges::find_if(
            cases, [&](const auto& each) { return challenge["status"] == each.name; });
        const bool isActive = expected.status == ChallengeStatus::Active;
        EXPECT_EQ(challenge["detailText"], expected.detail);
        EXPECT_EQ(challenge["isCurrentWork"], expected.isCurrentWork) << expected.name;
        EXPECT_EQ(challenge["canBeFocused"], isActive) << expected.name;
        EXPECT_EQ(challenge["isFocused"], isActive) << expected.name;
        EXPECT_EQ(challenge["totalDays"], 30);
    }
}

TEST(ChallengeState, NamesTheWeekWhenThereIsOne)
{
    ChallengeProgressSnapshot challenge{.title = "Blog", .currentDay = 3, .totalDays = 30};
    challenge.milestones = {{.milestoneNumber = 1, .title = "Ship the landing page"}};
    EXPECT_EQ(detailText(challenge), "Day 3 / 30");
    challenge.activeMilestoneNumber = 1;
    EXPECT_EQ(detailText(challenge), "Day 3 / 30 - Week 1 - Ship the landing page");
    challenge.activeMilestoneNumber = 4;
    EXPECT_EQ(detailText(challenge), "Day 3 / 30");
}
