#include "challenges/ChallengeProgressSnapshot.h"

#include <gtest/gtest.h>

namespace {

ChallengeProgressSnapshot fourWeeks()
{
    const std::vector<ChallengeStep> steps = {
        {"plan-1", "List 50% of it."}, {"plan-2", "Pick one."}};
    return {.challengeID = "launch",
        .title = "Launch \"it\"",
        .currentDay = 9,
        .totalDays = 28,
        .activeMilestoneNumber = 2,
        .activeCheckpointID = "plan",
        .phaseInsight = "Keep it small.",
        .milestones = {{.milestoneNumber = 2,
                           .title = "Build",
                           .dayStart = 8,
                           .dayEnd = 14,
                           .checkpoints = {{"plan", "Plan", "", 120, steps},
                               {"make", "Make", "", 180, {{"make-1", "Make it."}}},
                               {"show", "Show", "", 60, {}}}},
            {.milestoneNumber = 4,
                .title = "Ship",
                .dayStart = 22,
                .dayEnd = 28,
                .completionReflection = "Early."},
            {.milestoneNumber = 1, .title = "Idea", .dayStart = 1, .dayEnd = 7},
            {.milestoneNumber = 3,
                .title = "Users",
                .dayStart = 15,
                .dayEnd = 21,
                .completionReflection = ""}},
        .completedCheckpointIDs = {"make"},
        .completedStepIDs = {"plan-1"}};
}

TEST(ChallengeProgressSnapshot, TellsTheModelWhereTheUserStands)
{
    EXPECT_EQ(fourWeeks().progressContextText().toStdString(),
        R"(Active challenge progress (use these exact IDs when calling update_challenge_progress — never invent new ones):
- challengeID: launch
- Title: "Launch "it""
- Current position: Day 9 of 28
- Active week: Week 2 — Build (Days 8–14)
- Week 2 progress: 1 of 3 steps complete
- Active checkpoint: id=plan — "Plan" (~120 min)
  Steps in this checkpoint (mark each done via completedStepIDs as the user finishes it):
    [done] id=plan-1 — List 50% of it.
    [pending] id=plan-2 — Pick one.
- Other checkpoints in Week 2 (id — title — N/M steps):
    make — "Make" — 0/1 (done)
    show — "Show" — 0/0
- Overall: 1 of 3 steps · 1 of 3 checkpoints complete
- Already complete: Week 1 (Idea), Week 3 (Users), Week 4 (Ship)
  Week 4 reflection: Early.
- Last coaching note: Keep it small.
Usage rules:
- When the user finishes a step, call update_challenge_progress with challengeID=launch and completedStepIDs set to the exact step id from above (e.g. ["plan-2"]). Do not invent IDs.
- When every step in a checkpoint is done, also pass the checkpoint id in completedCheckpointIDs. When all checkpoints in a week are done, the week closes automatically.
- Do not ask the user to repeat completed checkpoints or weeks unless they explicitly want to redo a step.)");
}

TEST(ChallengeProgressSnapshot, DescribesAPausedChallengeWithoutMilestones)
{
    const ChallengeProgressSnapshot empty{.challengeID = "x",
        .title = "T",
        .currentDay = 2,
        .totalDays = 30,
        .status = ChallengeStatus::Paused};
    EXPECT_EQ(empty.progressContextText().toStdString(),
        R"(Active challenge progress (use these exact IDs when calling update_challenge_progress — never invent new ones):
- challengeID: x
- Title: "T"
- Current position: Day 2 of 30
- Challenge status: paused. Do not tell the user they are behind; help them resume gently if they choose to work on it.
Usage rules:
- When the user finishes a step, call update_challenge_progress with challengeID=x and completedStepIDs set to the exact step id from above (e.g. ["step-id-from-list-above"]). Do not invent IDs.
- When every step in a checkpoint is done, also pass the checkpoint id in completedCheckpointIDs. When all checkpoints in a week are done, the week closes automatically.
- Do not ask the user to repeat completed checkpoints or weeks unless they explicitly want to redo a step.)");
}

TEST(ChallengeProgressSnapshot, FindsTheActiveMilestoneAndCheckpoint)
{
    auto snapshot = fourWeeks();
    snapshot.activeMilestoneNumber = 9; // no such milestone, though one covers the day
    EXPECT_EQ(snapshot.activeMilestone(), nullptr);
    EXPECT_EQ(snapshot.activeMilestoneStepCount(), 0);
    EXPECT_FALSE(snapshot.progressContextText().contains("- Active week"));

    snapshot.activeMilestoneNumber.reset();
    EXPECT_EQ(snapshot.activeMilestone()->title, "Build");
    EXPECT_EQ(snapshot.activeCheckpoint()->id, "plan");

    snapshot.activeCheckpointID = "elsewhere";
    EXPECT_EQ(snapshot.activeCheckpoint(), nullptr);
    EXPECT_TRUE(snapshot.progressContextText().contains("    plan — \"Plan\" — 1/2\n"));
}

TEST(ChallengeProgressSnapshot, GoesToJsonAndBack)
{
    const auto snapshot = fourWeeks();
    EXPECT_EQ(fromJson<ChallengeProgressSnapshot>(toJson(snapshot)), snapshot);

    const char* text = R"({"challenge_id":"x","title":"T","current_day":9,"total_days":30,)"
                       R"("active_milestone_number":2,"active_checkpoint_id":"c",)"
                       R"("phase_insight":"I","milestones":[],"completed_checkpoint_ids":["c"],)"
                       R"("completed_step_ids":["s"],"status":"archived"})";
    EXPECT_EQ(toJson(fromJson<ChallengeProgressSnapshot>(Json::parse(text))).dump(), text);
}

TEST(ChallengeProgressSnapshot, ReadsPhasesAsMilestones)
{
    const auto snapshot = fromJson<ChallengeProgressSnapshot>(Json::parse(
        R"({"challenge_id":"x","title":"T","current_day":9,"total_days":30,"active_phase_number":1,
            "phases":[{"phase_number":1,"title":"P","day_start":1,"day_end":7,"description":"D"}]})"));
    EXPECT_EQ(snapshot.activeMilestone()->summary, "D");
}

}
