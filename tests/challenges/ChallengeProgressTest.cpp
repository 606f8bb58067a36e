#include "challenges/ChallengeProgress.h"
#include "challenges/ChallengeLimits.h"
#include "support/WrittenLog.h"

#include <gtest/gtest.h>

namespace {

const QDateTime now(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC);

// Weeks 1 and 2 with the checkpoints plan (2 steps) and talk (none), and make (1 step).
ChallengeRecord twoWeeks()
{
    return ChallengeRecord::starting("launch", "Launch", 14,
        {{.milestoneNumber = 1,
             .dayStart = 1,
             .dayEnd = 7,
             .checkpoints = {{.id = "plan", .steps = {{.id = "plan-1"}, {.id = "plan-2"}}},
                 {.id = "talk"}}},
            {.milestoneNumber = 2,
                .dayStart = 8,
                .dayEnd = 14,
                .checkpoints = {{.id = "make", .steps = {{.id = "make-1"}}}}}},
        now);
}

ChallengeRecord after(ChallengeProgressUpdate update, ChallengeRecord record = twoWeeks())
{
    update.challengeID = record.id;
    applyProgress(update, record);
    return record;
}

TEST(ChallengeProgress, MovesToTheDayOrMilestone)
{
    EXPECT_EQ(after({.currentDay = -3}).currentDay, 1);
    EXPECT_EQ(after({.currentDay = 99}).currentDay, 14);
    EXPECT_EQ(after({.currentDay = 9}).activeCheckpointID, "make");
    EXPECT_EQ(after({.currentDay = 2, .activeMilestoneNumber = 2}).activeMilestoneNumber, 2);
    EXPECT_EQ(after({.currentDay = 9, .activeMilestoneNumber = 7}).activeMilestoneNumber, 1);
    EXPECT_EQ(after({.activeCheckpointID = "talk"}).activeCheckpointID, "talk");
    EXPECT_EQ(after({.activeCheckpointID = "unknown"}).activeCheckpointID, "plan");

    auto lost = twoWeeks();
    lost.activeMilestoneNumber.reset();
    EXPECT_EQ(after({}, lost).activeMilestoneNumber, 1);
}

TEST(ChallengeProgress, CompletesCheckpointsWithTheirSteps)
{
    const auto planned = after({.completedStepIDs = {"plan-1", "plan-2"}});
    EXPECT_EQ(planned.completedCheckpointIDs, std::set<QString>{"plan"});
    EXPECT_EQ(planned.activeCheckpointID, "talk"); // complete only when it is reported

    const auto talked = after({.completedCheckpointIDs = {"talk"}}, planned);
    EXPECT_EQ(talked.activeMilestoneNumber, 2);
    EXPECT_EQ(talked.activeCheckpointID, "make");

    const auto made = after({.completedStepIDs = {"make-1"}}, talked);
    EXPECT_EQ(made.activeCheckpointID, std::nullopt);
    EXPECT_EQ(made.activeMilestoneNumber, 2);
    EXPECT_EQ(made.status, ChallengeStatus::Active);

    // Also when the checkpoint was complete already.
    auto record = twoWeeks();
    record.completedCheckpointIDs = {"plan"};
    EXPECT_EQ(after({.completedCheckpointIDs = {"plan"}}, record).completedStepIDs,
        (std::set<QString>{"plan-1", "plan-2"}));
}

TEST(ChallengeProgress, KeepsTheLastReflection)
{
    const auto record = after(
        {.completedMilestoneReflections = {{1, "First"}, {9, "Nowhere"}, {1, QString(500, 'x')}}});
    EXPECT_EQ(record.milestones[0].completionReflection, QString(400, 'x'));
    EXPECT_FALSE(record.milestones[1].completionReflection);
}

TEST(ChallengeProgress, LogsWhatItDid)
{
    const WrittenLog log;
    auto record = twoWeeks();
    applyProgress({.challengeID = "other",
                      .completedCheckpointIDs = {"talk", "gone"},
                      .completedStepIDs = {"plan-1", "plan-1", "gone", "gone"}},
        record);
    EXPECT_EQ(log.lines().join('\n').toStdString(),
        R"(⚠️ ChallengeMilestoneManager.updateProgress: incoming challengeID "other" did not match active "launch". Applying to the active record.
⚠️ ChallengeMilestoneManager.updateProgress: skipped 2 unknown step ID(s).
⚠️ ChallengeMilestoneManager.updateProgress: skipped 1 unknown checkpoint ID(s).
ℹ️ ChallengeMilestoneManager.updateProgress applied: +1 step(s), +1 checkpoint(s) for challenge "launch".)");
}

TEST(SanitizedMilestones, TellPartsApartThatAreNumberedAlike)
{
    const std::vector<ChallengeStep> steps{{.id = "1"}, {.id = "2"}};
    auto milestones = twoWeeks().milestones;
    for (auto& milestone : milestones)
        milestone.checkpoints = {{.id = "a", .steps = steps}, {.id = "b", .steps = steps}};
    auto record = twoWeeks();
    record.milestones = sanitizedMilestones(milestones, 14);
    record.activeCheckpointID = "a";
    const auto done = after({.completedStepIDs = {"1", "2"}}, record);
    EXPECT_EQ(done.completedCheckpointIDs, std::set<QString>{"a"});
    EXPECT_EQ(done.activeCheckpointID, "b");
}

TEST(SanitizedMilestones, KeepTheFirstOnesAndCutThem)
{
    std::vector<ChallengeMilestone> milestones;
    for (const qint64 number : {2, 2, -1, 3, 4, 5, 6, 7, 8, 9, 10, 11, 1})
        milestones.push_back(
            {.milestoneNumber = number, .title = QString::number(milestones.size())});
    milestones[0].dayStart = 20;
    milestones[0].dayEnd = 3;
    milestones[0].summary = " " + QString(400, 'x');
    for (const char* id : {"a", "a", "b", "c", "d", "e"})
        milestones[0].checkpoints.push_back({.id = id, .estimatedMinutes = 600});
    for (const char* id : {"1", "2", "3", "4", "5", "6", "7", "7", "9", "10"})
        milestones[0].checkpoints[0].steps.push_back({.id = id, .text = QString(300, 'x')});

    const auto kept = sanitizedMilestones(milestones, 14);
    ASSERT_EQ(kept.size(), 11); // twelve without the repeated number; 1 came too late
    EXPECT_EQ(kept[0].milestoneNumber, -1);
    EXPECT_EQ(kept[1].title, "0");
    EXPECT_EQ(kept[1].dayStart, 14);
    EXPECT_EQ(kept[1].dayEnd, 14);
    EXPECT_EQ(kept[1].summary, " " + QString(399, 'x'));
    ASSERT_EQ(kept[1].checkpoints.size(), 4);
    EXPECT_EQ(kept[1].checkpoints[3].id, "d");
    EXPECT_EQ(kept[1].checkpoints[0].estimatedMinutes, 480);
    ASSERT_EQ(kept[1].checkpoints[0].steps.size(), 7);
    EXPECT_EQ(kept[1].checkpoints[0].steps[0].text.size(), 280);
    EXPECT_EQ(sanitizedMilestones(milestones, 0)[1].dayEnd, 1);
}

}
