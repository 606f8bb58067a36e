#include "memory/WorkingPlanPatch.h"

#include <gtest/gtest.h>

namespace {

using Plan = QuillfernWorkingPlan;
using Patch = QuillfernWorkingPlanPatch;
using Step = QuillfernWorkingPlanStep;
using Action = QuillfernWorkingPlanPatchAction;
using Status = QuillfernWorkingPlanStatus;
using enum GeminiLiveTodoTaskStatus;

const QDateTime now(QDate(2026, 3, 1), QTime(10, 0), Qt::UTC);

// A plan with the steps "1", "2" and so on.
Plan planOf(int count)
{
    Plan plan{.titleText = "Plan", .sourceChallengeID = "c", .activeStepID = "1", .version = 5};
    for (int number = 1; number <= count; ++number)
        plan.steps.push_back({QString::number(number), "Step " + QString::number(number)});
    return plan;
}

std::optional<Plan> patched(const Patch& patch, const std::optional<Plan>& plan,
    ChallengeSource source = ChallengeSource::Kept)
{
    return patchedPlan(patch, plan, now, source);
}

QString stepsAfter(const Patch& patch, const Plan& plan)
{
    QStringList ids;
    for (const Step& step : patched(patch, plan).value_or(Plan()).steps) ids += step.id;
    return ids.join(' ');
}

TEST(WorkingPlanPatch, EndsAPlan)
{
    for (const Patch& patch :
        {Patch{.action = Action::Clear}, {.action = Action::Complete, .steps = {{"a", "A"}}},
            {.action = Action::Abandon}, {.action = Action::Update, .status = Status::Abandoned},
            {.action = Action::Replace, .status = Status::Completed, .steps = {{"a", "A"}}},
            {.removedStepIDs = {"1", "2"}}})
        EXPECT_FALSE(patched(patch, planOf(2)));
    EXPECT_EQ(patchedPlan({}, planOf(2), now, ChallengeSource::Dropped), planOf(2));
    EXPECT_FALSE(patched({.updatedSteps = {{"a", "A"}}}, {}));
}

TEST(WorkingPlanPatch, ReplacesAPlan)
{
    const Patch patch{.baseVersion = 1,
        .action = Action::Replace,
        .titleText = " ",
        .steps = {{"a", "A"}, {"b", "B", {}, Active}}};
    Plan expected{"Current plan", "c", "b", patch.steps, Status::Active, 6, now};
    EXPECT_EQ(patched(patch, planOf(2)), expected);
    expected.sourceChallengeID.reset();
    EXPECT_EQ(patched(patch, planOf(2), ChallengeSource::Dropped), expected);

    EXPECT_EQ(patched({.action = Action::Replace}, planOf(2)), planOf(2))
        << "without steps it says nothing";
    EXPECT_EQ(patched({.action = Action::Update, .titleText = "New", .steps = {{"a", "A"}}}, {}),
        (Plan{"New", {}, "a", {{"a", "A"}}, Status::Active, 1, now}));
}

TEST(WorkingPlanPatch, UpdatesAPlan)
{
    auto expected = planOf(2);
    expected.version = 6;
    expected.updatedAt = now;
    expected.steps[1] = {"2", "New", "Detail", Done};
    EXPECT_EQ(patched({.titleText = " ",
                          .updatedSteps = {{"2", "Old"}, {"9", "Unknown"},
                              {" 2", "New", "Detail", Done}}},
                  planOf(2), ChallengeSource::Dropped),
        expected)
        << "the later of two updates holds, and an update never changes the source";

    auto newest = planOf(1);
    newest.version = std::numeric_limits<qint64>::max();
    EXPECT_EQ(patched({.titleText = "New"}, newest)->version, newest.version);
}

TEST(WorkingPlanPatch, ChangesOnlyStepsThatItNames)
{
    Plan plan = planOf(2);
    plan.steps[0].id = "step-1";
    plan.steps[1].id = "a-2";
    plan.steps.push_back({"a", "A"});
    const auto updated =
        patched({.updatedSteps = {{"", "Nameless"}, {"a", "First"}, {"a", "Second"}}}, plan);
    EXPECT_EQ(updated->steps,
        (std::vector<Step>{{"step-1", "Step 1"}, {"a-2", "Step 2"}, {"a", "Second"}}));
}

TEST(WorkingPlanPatch, InsertsAndRemovesSteps)
{
    const Step added{"new", "New"};
    for (const auto& [patch, count, ids] : std::vector<std::tuple<Patch, int, const char*>>{
             {{.insertedSteps = {{added, "1"}}}, 2, "1 new 2"},
             {{.insertedSteps = {{added, "unknown"}}}, 2, "1 2 new"},
             {{.insertedSteps = {{{"2", "Again"}, "1"}, {{"x", " "}}}}, 2, "1 2"},
             {{.insertedSteps = {{added, "3"}}}, 9, "1 2 3 new 4 5 6 7 8"},
             {{.insertedSteps = {{added}}}, 9, "1 2 3 4 5 6 7 8 9"},
             {{.insertedSteps = {{added}}, .removedStepIDs = {" 4 ", "", "x"}}, 9,
                 "1 2 3 5 6 7 8 9 new"}})
        EXPECT_EQ(stepsAfter(patch, planOf(count)), ids);
}

TEST(WorkingPlanPatch, KeepsNewStepsWithoutAnID)
{
    Plan plan = planOf(2);
    plan.steps[0].id = "step-1";
    EXPECT_EQ(stepsAfter({.insertedSteps = {{{"", "One"}}, {{"?", "Two"}}, {{"step-3", "Three"}}},
                             .removedStepIDs = {"step-4"}},
                  plan),
        "step-1 2 step-5 step-6 step-3");
}

}
