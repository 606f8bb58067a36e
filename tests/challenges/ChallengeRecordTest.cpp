#include "challenges/ChallengeRecord.h"

#include <gtest/gtest.h>

namespace {

QDateTime local(int day, int hour = 12, int minute = 0)
{
    return QDateTime(QDate(2026, 3, day), QTime(hour, minute)).toUTC();
}

// Weeks 2 and 1 in this order, with the checkpoints a, b and c, d.
ChallengeRecord twoWeeks()
{
    return {.id = "launch",
        .title = "Launch",
        .totalDays = 14,
        .milestones = {{.milestoneNumber = 2,
                           .dayStart = 8,
                           .dayEnd = 14,
                           .checkpoints = {{.id = "c"}, {.id = "d"}}},
            {.milestoneNumber = 1,
                .dayStart = 1,
                .dayEnd = 7,
                .checkpoints = {{.id = "a"}, {.id = "b"}}}},
        .activeMilestoneNumber = 1,
        .activeCheckpointID = "a",
        .createdAt = local(1),
        .updatedAt = local(1)};
}

Json parsed(const char* text) { return Json::parse(text); }

TEST(ChallengeRecord, GoesToJsonAndBack)
{
    const char* text =
        R"({"schema_version":2,"id":"x","title":"T","total_days":30,"milestones":[)"
        R"({"milestone_number":1,"title":"M","summary":"S","day_start":1,)"
        R"("day_end":7,"checkpoints":[{"id":"c","title":"C","outcome_summary":"O",)"
        R"("estimated_minutes":120,"steps":[{"id":"s","text":"Do it",)"
        R"("artifact_url":"https://a.b"}]}],"completion_reflection":"R"}],)"
        R"("current_day":3,"active_milestone_number":1,"active_checkpoint_id":"c",)"
        R"("completed_checkpoint_ids":["c"],"completed_step_ids":["s"],)"
        R"("status":"paused","paused_at":"2026-03-03T10:00:00Z",)"
        R"("total_paused_duration_seconds":1.5,)"
        R"("created_at":"2026-03-01T10:00:00Z","updated_at":"2026-03-02T10:00:00Z"})";
    const auto record = fromJson<ChallengeRecord>(parsed(text));
    EXPECT_EQ(toJson(record).dump(), text);
    EXPECT_EQ(fromJson<ChallengeRecord>(toJson(record)), record);
    EXPECT_EQ(record.milestones[0].checkpoints[0].steps[0].artifactURL, "https://a.b");
}

TEST(ChallengeRecord, LeavesOutWhatIsAbsent)
{
    const ChallengeRecord record{
        .schemaVersion = 1, .id = "x", .createdAt = local(1), .updatedAt = local(1)};
    const Json json = toJson(record);
    EXPECT_EQ(json["schema_version"], 2);
    for (const char* key : {"active_milestone_number", "active_checkpoint_id", "paused_at"})
        EXPECT_FALSE(json.contains(key)) << key;
}

TEST(ChallengeRecord, ReadsShortRecords)
{
    const auto record = fromJson<ChallengeRecord>(
        parsed(R"({"id":"x","title":"T","total_days":30,"total_paused_duration_seconds":-50})"));
    EXPECT_EQ(record.schemaVersion, 1);
    EXPECT_EQ(record.currentDay, 1);
    EXPECT_EQ(record.status, ChallengeStatus::Active);
    EXPECT_EQ(record.totalPausedDuration, 0);
    EXPECT_TRUE(record.milestones.empty());
    EXPECT_TRUE(record.updatedAt.isValid());
    EXPECT_EQ(record.createdAt, record.updatedAt);
}

TEST(ChallengeRecord, ReadsPhasesAsMilestones)
{
    const char* text =
        R"({"id":"x","title":"T","total_days":30,"milestones":[],"active_phase_number":2,
             "phases":[{"phase_number":2,"title":"P","day_start":8,"day_end":14,
                        "description":"D","completion_reflection":"R"}]})";
    const auto record = fromJson<ChallengeRecord>(parsed(text));
    const std::vector<ChallengeMilestone> expected = {{.milestoneNumber = 2,
        .title = "P",
        .summary = "D",
        .dayStart = 8,
        .dayEnd = 14,
        .completionReflection = "R"}};
    EXPECT_EQ(record.milestones, expected);
    EXPECT_EQ(record.activeMilestoneNumber, 2);
    EXPECT_FALSE(toJson(record).contains("phases"));
    EXPECT_EQ(toJson(record)["active_milestone_number"], 2);
}

TEST(ChallengeRecord, SaysWhatItCannotRead)
{
    for (const auto& [field, message] : std::vector<std::pair<const char*, const char*>>{
             {R"("status":"lost")", "status: unknown name"},
             {R"("milestones":[{"milestone_number":1}])", "milestones[0].title: missing"},
             {R"("phases":[{"phase_number":"1"}])",
                 "phases[0].phase_number: expected a whole number in range, found string"},
             {R"("active_phase_number":"1")",
                 "active_phase_number: expected a whole number in range, found string"}}) {
        const auto json =
            Json::parse(R"({"id":"x","title":"T","total_days":30,)" + std::string(field) + "}");
        try {
            fromJson<ChallengeRecord>(json);
            ADD_FAILURE() << field;
        } catch (const JsonError& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
}

TEST(ChallengeRecord, CountsCalendarDays)
{
    struct Case {
        const char* about;
        QDateTime createdAt;
        QDateTime now;
        qint64 totalDays;
        qint64 day;
        double pausedSeconds = 0;
    };
    for (const auto& [about, createdAt, now, totalDays, day, pausedSeconds] :
        std::vector<Case>{{"just past midnight", local(1, 23, 30), local(2, 0, 10), 30, 2},
            {"a late start, nearly two days ago", local(1, 0, 10), local(2, 23, 50), 30, 2},
            {"past the end", local(1), local(20), 14, 14},
            {"without a length", local(1), local(5), -3, 1},
            {"before the start", local(5), local(1), 30, 1},
            {"after a pause of two days", local(1), local(10), 30, 8, 2 * 86400},
            {"after an endless pause", local(1), local(10), 30, 1, 1e300}}) {
        const ChallengeRecord record{
            .totalDays = totalDays, .totalPausedDuration = pausedSeconds, .createdAt = createdAt};
        EXPECT_EQ(record.computedCurrentDay(now), day) << about;
    }

    ChallengeRecord paused{.totalDays = 30,
        .status = ChallengeStatus::Paused,
        .pausedAt = local(4),
        .createdAt = local(1)};
    EXPECT_EQ(paused.computedCurrentDay(local(20)), 4);
    paused.pausedAt.reset();
    EXPECT_EQ(paused.computedCurrentDay(local(20)), 20);
}

TEST(ChallengeMilestone, IsDoneByItsReflectionOrItsDays)
{
    ChallengeMilestone milestone{.dayStart = 8, .dayEnd = 14};
    EXPECT_EQ(milestone.status(7), ChallengeMilestoneStatus::Upcoming);
    EXPECT_EQ(milestone.status(14), ChallengeMilestoneStatus::Active);
    EXPECT_EQ(milestone.status(15), ChallengeMilestoneStatus::Done);
    milestone.completionReflection = "";
    EXPECT_EQ(milestone.status(1), ChallengeMilestoneStatus::Done);
}

TEST(ChallengeRecord, FallsBackToTheMilestoneOfTheDay)
{
    auto record = twoWeeks();
    record.currentDay = 10;
    EXPECT_EQ(record.activeMilestone()->milestoneNumber, 1);
    record.activeMilestoneNumber = 9;
    EXPECT_EQ(record.activeMilestone()->milestoneNumber, 2);
    record.currentDay = 20;
    EXPECT_EQ(record.activeMilestone(), nullptr);
}

TEST(ChallengeRecord, AlignsItsMilestoneAndCheckpointWithTheDay)
{
    struct Case {
        qint64 day;
        std::set<QString> completed;
        std::optional<QString> active;
        qint64 milestone;
        std::optional<QString> checkpoint;
    };
    for (const auto& [day, completed, active, milestone, checkpoint] :
        std::vector<Case>{{10, {}, "a", 2, "c"}, {10, {}, "d", 2, "d"}, {10, {"c"}, "a", 2, "d"},
            {10, {"c", "d"}, "d", 2, "c"}, {20, {}, "b", 1, "b"}}) {
        auto record = twoWeeks();
        record.currentDay = day;
        record.completedCheckpointIDs = completed;
        record.activeCheckpointID = active;
        record.alignActiveMilestoneWithCurrentDay();
        EXPECT_EQ(record.activeMilestoneNumber, milestone);
        EXPECT_EQ(record.activeCheckpointID, checkpoint);
    }
}

TEST(ChallengeRecord, AdvancesPastACompletedCheckpoint)
{
    struct Case {
        std::set<QString> completed;
        std::optional<QString> active;
        std::optional<qint64> milestone;
        std::optional<QString> checkpoint;
    };
    for (const auto& [completed, active, milestone, checkpoint] :
        std::vector<Case>{{{}, "a", 1, "a"}, // not complete yet
            {{"a"}, "a", 1, "b"}, {{"b", "c"}, "b", 2, "d"}, // over the end of a week
            {{"d"}, "d", 1, std::nullopt}, // never back to earlier ones
            {{"gone", "a"}, "gone", 1, "b"}, // unknown: the first open one
            {{"gone", "a", "b", "c", "d"}, "gone", std::nullopt, std::nullopt}}) {
        auto record = twoWeeks();
        record.completedCheckpointIDs = completed;
        record.activeCheckpointID = active;
        record.advanceAfterCompletedCheckpoint();
        EXPECT_EQ(record.activeMilestoneNumber, milestone);
        EXPECT_EQ(record.activeCheckpointID, checkpoint);
    }
}

TEST(ChallengeRecord, ResumesOnTheDayOfThePause)
{
    auto record = twoWeeks();
    record.resume(local(9)); // not paused
    EXPECT_EQ(record, twoWeeks());

    record.status = ChallengeStatus::Paused;
    record.pausedAt = local(8);
    record.resume(local(11));
    EXPECT_EQ(record.status, ChallengeStatus::Active);
    EXPECT_FALSE(record.pausedAt);
    EXPECT_EQ(record.totalPausedDuration, 3 * 86400);
    EXPECT_EQ(record.updatedAt, local(11));
    EXPECT_EQ(record.currentDay, 8);
    EXPECT_EQ(record.activeCheckpointID, "c");
}

}
