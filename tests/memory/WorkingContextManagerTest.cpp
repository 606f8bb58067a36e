#include "memory/QuillfernWorkingContextManager.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;
using Plan = QuillfernWorkingPlan;
using Step = QuillfernWorkingPlanStep;
using Snapshot = QuillfernWorkingContextSnapshot;
using Directive = GeminiLiveTodoPlanDirective;
using enum GeminiLiveTodoTaskStatus;

class WorkingContextManager : public testing::Test {
protected:
    WorkingContextManager()
    {
        manager.onSnapshotChanged = [this](const Snapshot& snapshot) {
            EXPECT_EQ(snapshot, manager.currentSnapshot());
            ++changes;
        };
    }

    QString lastEvent() const
    {
        const auto& events = manager.currentSnapshot().recentEvents;
        return events.empty() ? QString() : events.back().text;
    }
    const Plan& plan() const { return *manager.currentSnapshot().activePlan; }
    bool hasPlan() const { return manager.currentSnapshot().activePlan.has_value(); }

    // "id label status" of each step.
    QStringList steps() const
    {
        QStringList texts;
        for (const Step& step : plan().steps)
            texts += step.id + ' ' + step.labelText + ' ' + nameOf(step.status);
        return texts;
    }

    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(10, 0), Qt::UTC)};
    QuillfernWorkingContextManager manager{clock};
    int changes = 0;
};

Plan planWith(
    std::vector<Step> steps, const QString& title = "Plan", std::optional<QString> source = {})
{
    return {.titleText = title, .sourceChallengeID = std::move(source), .steps = std::move(steps)};
}

Directive show(std::vector<GeminiLiveTodoTask> tasks, std::optional<QString> active = {})
{
    return {.plan = GeminiLiveTodoPlan{"Shown", std::move(active), std::move(tasks)}};
}

TEST_F(WorkingContextManager, TellsTheModelWhatTheUserIsDoing)
{
    EXPECT_EQ(manager.promptText(),
        "Working summary: No durable workflow summary yet.\n\nActive plan: None.\n\nRecent events: "
        "None.");

    const QuillfernWorkingContextPatch context{" Building\na site ", {"Chose a host", " "}};
    QuillfernWorkingPlanPatch patch;
    patch.steps = {{"a", "Buy a domain", "example.org", Done}, {"b", "Upload"}};
    manager.applyTurn(" \n", "Use  this host", context, patch, ChallengeSource::Kept);
    EXPECT_EQ(manager.promptText(),
        "Working summary: Building a site\n\n"
        "Active plan v1: Current plan\n"
        "1. [done] Buy a domain - example.org\n"
        "2. [pending current] Upload\n\n"
        "Recent events:\n"
        "- [assistant_answer] Use this host\n"
        "- [context_update] Chose a host");
}

TEST_F(WorkingContextManager, RemembersTheNewestTurns)
{
    for (int turn = 1; turn <= 20; ++turn)
        manager.applyTurn("q" + QString::number(turn), "a" + QString::number(turn), {}, {},
            ChallengeSource::Kept);
    EXPECT_EQ(manager.currentSnapshot().recentEvents.size(), 14u);
    EXPECT_TRUE(manager.promptText().endsWith(
        "Recent events:\n- [user_question] q18\n- [assistant_answer] a18\n"
        "- [user_question] q19\n- [assistant_answer] a19\n- [user_question] q20\n- "
        "[assistant_answer] a20"));
    EXPECT_EQ(changes, 20);

    clock.advance(1s);
    manager.applyTurn("", "", QuillfernWorkingContextPatch{" ", {}}, {}, ChallengeSource::Kept);
    EXPECT_EQ(changes, 21) << "the time of a turn counts";
    EXPECT_EQ(manager.currentSnapshot().updatedAt, clock.now());
}

TEST_F(WorkingContextManager, PutsAPlanInPlace)
{
    EXPECT_FALSE(manager.replaceActivePlan({}));
    EXPECT_FALSE(manager.clearPlanForFreshLiveSession());
    EXPECT_FALSE(manager.todoPlanDirective());
    EXPECT_EQ(changes, 0);

    EXPECT_TRUE(manager.replaceActivePlan(planWith({{"a", "A", "Detail", Active}})));
    clock.advance(1s);
    EXPECT_FALSE(manager.replaceActivePlan(plan()));
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(lastEvent(), "");
    EXPECT_EQ(manager.todoPlanDirective(),
        (Directive{.plan = GeminiLiveTodoPlan{"Plan", "a", {{"a", "A", "Detail", Active}}}}));

    EXPECT_TRUE(manager.clearPlanForFreshLiveSession());
    EXPECT_FALSE(hasPlan());
    EXPECT_EQ(lastEvent(), "The current task plan was cleared for a fresh Live session.");
}

TEST_F(WorkingContextManager, TakesAStoredContextSilently)
{
    manager.replaceSnapshot(
        Snapshot{.schemaVersion = 2, .summaryText = " Old ", .updatedAt = clock.now().addDays(-1)});
    EXPECT_EQ(manager.currentSnapshot(),
        (Snapshot{.summaryText = "Old", .updatedAt = clock.now().addDays(-1)}));
    manager.replaceSnapshot({});
    EXPECT_EQ(manager.currentSnapshot(), Snapshot{.updatedAt = clock.now()});
    EXPECT_EQ(changes, 0);
}

TEST_F(WorkingContextManager, AdoptsTheFirstVisiblePlan)
{
    EXPECT_FALSE(manager.syncVisibleTodoPlan({}, {}));
    EXPECT_EQ(changes, 0);
    EXPECT_FALSE(manager.syncVisibleTodoPlan(show({{"a", " "}}), {})) << "nothing to show";

    const auto shown =
        manager.syncVisibleTodoPlan(show({{"a", "A"}, {"B", "B"}}, "b"), "Challenge 1");
    EXPECT_EQ(
        shown, (Directive{.plan = GeminiLiveTodoPlan{"Shown", "b", {{"a", "A"}, {"b", "B"}}}}));
    EXPECT_EQ(plan().version, 1);
    EXPECT_EQ(plan().sourceChallengeID, "challenge-1");
    EXPECT_EQ(lastEvent(), "The current task plan is now: Shown.");

    EXPECT_EQ(manager.syncVisibleTodoPlan({.shouldHidePlan = true}, {}),
        Directive{.shouldHidePlan = true});
    EXPECT_FALSE(hasPlan());
    EXPECT_EQ(lastEvent(), "The visible task plan was cleared.");
}

TEST_F(WorkingContextManager, TakesOverOnlyTheProgressOfAVisiblePlan)
{
    const std::vector<Step> existing{{"a", "Create database schema"}, {"b", "Write the tests"},
        {"c", "Deploy app"}, {"d", "Tell everyone"}};
    struct Case {
        const char* name;
        Directive visible;
        const char* statuses;
        const char* active;
    };
    for (const Case& c : {
             Case{"by id", show({{"b", "Other words", {}, Done}}), "pending done pending pending",
                 "a"},
             {"by likeness",
                 show({{"x", "Tests", {}, Done},
                          {"y", "Design the schema for database", {}, Active}},
                     "x"),
                 "active done pending pending", "b"},
             {"ambiguous", show({{"x", "Tests", {}, Done}, {"y", "The tests", {}, Pending}}),
                 "pending pending pending pending", "a"},
             {"by position",
                 show({{"x", "Uno", {}, Done}, {"y", "Dos", {}, Skipped},
                     {"z", "Tres", {}, Active}}),
                 "done skipped active pending", "c"},
             {"nothing in common", show({{"x", "Uno"}, {"y", "Dos"}}),
                 "pending pending pending pending", "a"},
         }) {
        manager.replaceActivePlan(planWith(existing));
        manager.syncVisibleTodoPlan(c.visible, "source");
        QStringList statuses;
        for (const Step& step : plan().steps) statuses += nameOf(step.status);
        EXPECT_EQ(statuses.join(' '), c.statuses) << c.name;
        EXPECT_EQ(plan().activeStepID, c.active) << c.name;
        EXPECT_EQ(plan().titleText, "Plan");
        EXPECT_EQ(plan().version, 2);
        EXPECT_EQ(plan().steps[1].labelText, "Write the tests");
    }
}

ChallengeProgressSnapshot challenge(const QString& id, const QString& title = "Learn piano")
{
    ChallengeProgressSnapshot snapshot;
    snapshot.challengeID = id;
    snapshot.title = title;
    return snapshot;
}

TEST_F(WorkingContextManager, DropsThePlanOfAnotherChallenge)
{
    const std::vector<Step> steps{{"a", "A"}};
    EXPECT_FALSE(manager.clearChallengePlanKeeping({}));
    for (const auto& [source, keeping, isCleared] :
        std::vector<std::tuple<std::optional<QString>, std::optional<QString>, bool>>{
            {{}, {}, false}, {{}, "ABC", false}, {"ABC", "abc", false}, {"ABC", {}, true},
            {"ABC", "!", true}, {"ABC", "x", true}}) {
        manager.replaceActivePlan(planWith(steps, "Plan", source));
        EXPECT_EQ(manager.clearChallengePlanKeeping(keeping), isCleared);
        EXPECT_EQ(hasPlan(), !isCleared);
    }
    EXPECT_EQ(lastEvent(), "The challenge task plan was cleared after leaving the challenge.");
}

TEST_F(WorkingContextManager, DropsThePlansOfLeftChallenges)
{
    const QString id = "0F8FAD5B-D9CB-469F-A165-70867728950E";
    EXPECT_FALSE(manager.clearChallengePlanMatching({challenge(id)}));
    manager.replaceActivePlan(planWith({{"a", "A"}}, "Plan", id));
    EXPECT_FALSE(manager.clearPlansOfInactiveChallenges({challenge(id)}, id.toLower()));
    EXPECT_FALSE(manager.clearChallengePlanMatching({challenge("other")}));
    EXPECT_TRUE(
        manager.clearPlansOfInactiveChallenges({challenge("other"), challenge(id)}, "other"));
    EXPECT_FALSE(hasPlan());
}

TEST_F(WorkingContextManager, RecognisesAChallengeByWhatItsPlanSays)
{
    auto detailed = challenge("x", "Other words");
    ChallengeMilestone milestone;
    milestone.title = "Practise the scales";
    milestone.summary = "Record a first melody";
    detailed.milestones = {milestone};

    for (const auto& [title, step, isRecognised] :
        std::vector<std::tuple<const char*, const char*, bool>>{{"Learn piano!", "A", true},
            {"Learn", "A", true}, {"Go", "Buy some bread", false},
            {"Go", "Practise the scales, record a first melody", true},
            {"Go", "Practise the scales", false}}) {
        manager.replaceActivePlan(planWith({{"a", step}}, title));
        EXPECT_EQ(manager.clearChallengePlanMatching({challenge("y"), detailed}), isRecognised)
            << title << step;
    }
}

}
