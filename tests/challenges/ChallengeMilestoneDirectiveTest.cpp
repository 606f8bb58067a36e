#include "challenges/ChallengeMilestoneDirective.h"

#include "base/Ids.h"

#include <gtest/gtest.h>

namespace {

const QDateTime now(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC);

Json milestone(int number, int dayStart = 1, int dayEnd = 7)
{
    return {
        {"milestoneNumber", number}, {"title", "Week"}, {"dayStart", dayStart}, {"dayEnd", dayEnd}};
}

std::optional<ChallengeRecord> started(const Json& changes)
{
    Json arguments = {{"title", "Launch"}, {"milestones", Json::array({milestone(1)})}};
    arguments.update(changes);
    return fromInitChallengeArguments(arguments, now);
}

// The checkpoints that a milestone with these arguments gets.
std::vector<ChallengeCheckpoint> checkpointsOf(const Json& checkpoints)
{
    Json week = milestone(1);
    week["checkpoints"] = checkpoints;
    return started({{"milestones", {week}}})->milestones[0].checkpoints;
}

std::optional<ChallengeProgressUpdate> progress(const char* fields)
{
    return fromUpdateProgressArguments(
        Json::parse(R"({"challengeID":"x")" + std::string(fields) + "}"));
}

TEST(InitChallenge, ReadsAWholeChallenge)
{
    const auto record = fromInitChallengeArguments(Json::parse(R"({
        "id": " launch ", "title": "  Launch\n it ", "totalDays": 14, "milestones": [
            {"milestoneNumber": 2, "title": "Ship", "dayStart": 8, "dayEnd": 14},
            {"milestoneNumber": 1, "title": "Build", "summary": "All of it.", "dayStart": 1,
             "dayEnd": 7, "completionReflection": "Went well.", "checkpoints": [
                {"id": "plan", "title": "Plan", "outcome": "A plan.", "estimatedMinutes": "120",
                 "steps": [{"id": "plan-1", "text": " List   the\nparts. ", "artifactURL": "a://b"},
                           {"id": "plan-2"}]}]}]})"),
        now);
    const ChallengeRecord expected{.id = "launch",
        .title = "Launch it",
        .totalDays = 14,
        .milestones = {{.milestoneNumber = 1,
                           .title = "Build",
                           .summary = "All of it.",
                           .dayStart = 1,
                           .dayEnd = 7,
                           .checkpoints = {{"plan", "Plan", "A plan.", 120,
                               {{"plan-1", "List the parts.", "a://b"}}}},
                           .completionReflection = "Went well."},
            {.milestoneNumber = 2, .title = "Ship", .dayStart = 8, .dayEnd = 14}},
        .activeMilestoneNumber = 1,
        .activeCheckpointID = "plan",
        .createdAt = now,
        .updatedAt = now};
    EXPECT_EQ(record, expected);
}

TEST(InitChallenge, NeedsATitleAndAMilestone)
{
    for (const char* changes : {R"({"title":"  "})", R"({"title":7})", R"({"milestones":[]})",
             R"({"milestones":{}})", R"({"milestones":[{"title":"A"}]})",
             R"({"milestones":[{"milestoneNumber":0,"title":"A","dayStart":1,"dayEnd":7}]})",
             R"({"milestones":[{"milestoneNumber":1,"title":"A","dayStart":1,"dayEnd":7},"B"]})"})
        EXPECT_FALSE(started(Json::parse(changes))) << changes;
    EXPECT_EQ(started({{"title", std::string(130, 'a')}})->title.size(), 120);
}

TEST(InitChallenge, ReadsTheLengthLeniently)
{
    for (const auto& [given, days] : std::vector<std::pair<Json, qint64>>{{"21", 21}, {"+21", 21},
             {" 21", 30}, {"21 days", 30}, {"", 30}, {nullptr, 30}, {true, 30}, {0, 1}, {-0.5, 1},
             {2.9, 2}, {1000, 365}, {1e300, 30}, {"9999999999999999999", 30}})
        EXPECT_EQ(started({{"totalDays", given}})->totalDays, days) << given;
}

TEST(InitChallenge, OrdersAndLimitsMilestones)
{
    const auto numbersOf = [](const std::vector<int>& given) {
        Json milestones = Json::array();
        for (const int number : given) milestones.push_back(milestone(number));
        const auto record = started({{"milestones", milestones}}).value_or(ChallengeRecord());
        std::vector<qint64> numbers;
        for (const auto& kept : record.milestones) numbers.push_back(kept.milestoneNumber);
        return numbers;
    };
    EXPECT_EQ(numbersOf({3, 1, 3, 2}), (std::vector<qint64>{1, 2, 3}));
    // Repeated and unusable ones don't count towards the twelve. With one more it is refused.
    std::vector<int> weeks{13, 13, 0, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2};
    EXPECT_EQ(numbersOf(weeks), (std::vector<qint64>{2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}));
    weeks.push_back(1);
    EXPECT_EQ(numbersOf(weeks), std::vector<qint64>());

    const auto record = started({{"totalDays", 14}, {"milestones", {milestone(1, 20, 10)}}});
    EXPECT_EQ(record->milestones[0].dayStart, 14);
    EXPECT_EQ(record->milestones[0].dayEnd, 14);
}

TEST(InitChallenge, LooksAtTheFirstCheckpointsAndSteps)
{
    Json checkpoints = Json::array({{{"id", "untitled"}}});
    for (const char* id : {"a", "b", "a", "c", "d"})
        checkpoints.push_back({{"id", id}, {"title", "T"}});
    Json steps = Json::array({{{"id", "empty"}, {"text", " "}}});
    for (int number = 1; number < 12; ++number) steps.push_back({{"text", "Do it"}});
    checkpoints[1]["steps"] = steps;

    const auto kept = checkpointsOf(checkpoints);
    ASSERT_EQ(kept.size(), 3);
    EXPECT_EQ(kept[2].id, "c");
    EXPECT_EQ(kept[0].steps.size(), 7);
    EXPECT_TRUE(parseUuid(kept[0].steps[0].id)); // ids that the model left out are made up
}

TEST(InitChallenge, LimitsTheMinutes)
{
    for (const auto& [given, minutes] :
        std::vector<std::pair<Json, qint64>>{{nullptr, 150}, {5, 15}, {600, 480}, {"90", 90}})
        EXPECT_EQ(
            checkpointsOf({{{"title", "T"}, {"estimatedMinutes", given}}})[0].estimatedMinutes,
            minutes);
}

TEST(UpdateProgress, ReadsWhatTheModelReports)
{
    const auto update = progress(R"(,"currentDay":400,"activeMilestoneNumber":-2,
        "activeCheckpointID":"plan","phaseInsight":" Keep\ngoing ",
        "completedCheckpointIDs":["plan"],"completedStepIDs":[" a  b ","a  b",7,""," "],
        "completedMilestoneReflections":[{"milestoneNumber":1,"reflection":" Good  start "},
            {"milestoneNumber":1,"reflection":"Again"},{"milestoneNumber":2,"reflection":" "}])");
    const ChallengeProgressUpdate expected{.challengeID = "x",
        .currentDay = 365,
        .activeMilestoneNumber = -2,
        .activeCheckpointID = "plan",
        .phaseInsight = "Keep going",
        .completedCheckpointIDs = {"plan"},
        .completedStepIDs = {"a  b"},
        .completedMilestoneReflections = {{1, "Good start"}}};
    EXPECT_EQ(update, expected);
}

TEST(UpdateProgress, NeedsAnIdAndSomethingToReport)
{
    EXPECT_TRUE(progress(R"(,"phaseInsight":"Go")"));
    EXPECT_TRUE(progress(R"(,"currentDay":0)"));
    for (const char* fields : {"", R"(,"completedStepIDs":[])", R"(,"completedStepIDs":"a")",
             R"(,"currentDay":"soon")", R"(,"completedMilestoneReflections":[1])"})
        EXPECT_FALSE(progress(fields)) << fields;
    EXPECT_FALSE(fromUpdateProgressArguments({{"currentDay", 3}}));
}

}
