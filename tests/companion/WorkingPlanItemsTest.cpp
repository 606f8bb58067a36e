#include "companion/WorkingPlanItems.h"
#include "memory/QuillfernWorkingContextManager.h"
#include "projects/ProjectPlan.h"

#include <gmock/gmock.h>

#include <random>

using testing::ElementsAre;

namespace {

using enum QuillfernProjectPlanItemStatus;
using Items = std::vector<QuillfernProjectPlanItem>;
using Patch = QuillfernWorkingPlanPatch;

// A project of twenty items whose fifth one is active, with the working plan that was made of it.
class WorkingPlanItemsTest : public testing::Test {
protected:
    WorkingPlanItemsTest()
    {
        Items plan;
        for (int number = 1; number <= 20; ++number)
            plan.push_back({.id = QUuid::createUuid(),
                .title = QString::number(number),
                .status = number == 5 ? Active : Pending,
                .sortOrder = number});
        project = store.addProject({.title = "Project"}, clock.now(), plan).projectID;
        context.replaceActivePlan(workingPlan(store, project, clock.now()));
    }

    Items items() const { return store.planItemsForProject(project); }
    QStringList titles() const
    {
        QStringList titles;
        for (const auto& item : items()) titles += item.title;
        return titles;
    }
    std::vector<QuillfernWorkingPlanStep> steps() const
    {
        const auto& plan = context.currentSnapshot().activePlan;
        return plan ? plan->steps : std::vector<QuillfernWorkingPlanStep>();
    }
    void apply(const Patch& patch)
    {
        const auto previous = context.currentSnapshot().activePlan;
        context.applyTurn("?", "!", {}, patch, ChallengeSource::Kept);
        const auto& plan = context.currentSnapshot().activePlan;
        if (!plan) return;
        if (const auto changed = changedPlanItems(
                *store.project(project), items(), {previous, *plan, patch}, clock.now()))
            replacePlanItems(store, *changed, project, clock.now());
    }

    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC)};
    QuillfernProjectStore store;
    QuillfernWorkingContextManager context{clock};
    QUuid project;
};

TEST_F(WorkingPlanItemsTest, AChangeLeavesWhatThePlanDoesNotShow)
{
    const Items before = items();
    const auto shown = steps(); // 1 to 9
    auto finished = shown[4];
    finished.status = Done;
    apply({.updatedSteps = {finished},
        .insertedSteps = {{{.id = "new", .labelText = "5b"}, shown[4].id}},
        .removedStepIDs = {shown[1].id}});

    QStringList expected;
    for (const auto& item : before) expected += item.title;
    expected.removeAt(1);
    expected.insert(4, "5b");
    EXPECT_EQ(titles(), expected);
    EXPECT_EQ(items()[3].id, before[4].id);
    EXPECT_EQ(items()[3].status, Done);

    // The plan shows nine steps at most: the last one makes room, and is not removed.
    apply({.insertedSteps = {{{.id = "newer", .labelText = "0"}, {}}}});
    apply({.insertedSteps = {{{.id = "first", .labelText = "1b"}, shown[0].id}}});
    EXPECT_EQ(items().size(), 21);
    EXPECT_TRUE(titles().contains("9"));
}

TEST_F(WorkingPlanItemsTest, LongTextsAreKeptWhole)
{
    Items plan = items();
    plan[0].detail = QString(2000, 'x') + "\nAnd more";
    replacePlanItems(store, plan, project, clock.now());
    context.replaceActivePlan(workingPlan(store, project, clock.now()));
    auto step = steps()[0];
    step.labelText = "First";
    apply({.updatedSteps = {step}});
    EXPECT_EQ(items()[0].title, "First");
    EXPECT_EQ(items()[0].detail, plan[0].detail);
}

TEST_F(WorkingPlanItemsTest, AnotherPlanTakesThePlaceOfAllButAChallenge)
{
    using Action = QuillfernWorkingPlanPatchAction;
    const Patch other{.action = Action::Replace, .steps = {{.id = "a", .labelText = "A"}}};
    store.updateProject(project, [](QuillfernProject& project) {
        project.sourceType = QuillfernProjectSourceType::ChallengeTemplate;
    });
    apply(other);
    EXPECT_EQ(items().size(), 20);

    store.updateProject(project, [](QuillfernProject& project) {
        project.sourceType = QuillfernProjectSourceType::Generated;
    });
    apply({.action = Action::Replace, .steps = {{.id = "b", .labelText = "B"}}});
    EXPECT_EQ(titles(), QStringList("B"));
    // And goes on as the project's own plan.
    apply({.insertedSteps = {{{.id = "c", .labelText = "C"}, "b"}}});
    apply({.updatedSteps = {{.id = "b", .labelText = "B2", .status = Done}}});
    EXPECT_EQ(titles(), QStringList({"B2", "C"}));
}

TEST_F(WorkingPlanItemsTest, ChildrenOfARemovedItemMoveUp)
{
    Items plan = items();
    plan[1].parentID = plan[0].id;
    plan[2].parentID = plan[1].id;
    replacePlanItems(store, plan, project, clock.now());
    const auto shown = steps();
    apply({.removedStepIDs = {shown[0].id, shown[1].id}});
    EXPECT_EQ(items()[0].id, plan[2].id);
    EXPECT_EQ(items()[0].parentID, std::nullopt);
}

// Whatever the model does to the steps it sees, nothing else is lost.
TEST_F(WorkingPlanItemsTest, RandomChanges)
{
    std::mt19937 random(7);
    int newSteps = 0;
    for (int turn = 0; turn < 3000; ++turn) {
        if (const auto plan = workingPlan(store, project, clock.now()); plan && turn % 20 == 0)
            context.replaceActivePlan(plan); // the user comes back to the project
        const auto shown = steps();
        ASSERT_FALSE(shown.empty());
        const auto any = [&] { return shown[random() % shown.size()]; };
        Patch patch;
        if (random() % 2) {
            auto step = any();
            step.labelText = "Changed " + QString::number(turn);
            patch.updatedSteps = {step};
        }
        if (random() % 2) {
            const QString id = "new-" + QString::number(++newSteps);
            patch.insertedSteps = {{{.id = id, .labelText = id}, any().id}};
        }
        if (shown.size() > 3 && random() % 2) patch.removedStepIDs = {any().id};

        const Items before = items();
        apply(patch);
        const Items after = items();
        std::set<QUuid> ids;
        for (const auto& item : after) ASSERT_TRUE(ids.insert(item.id).second);
        const auto lost =
            std::ranges::count_if(before, [&](const auto& item) { return !ids.contains(item.id); });
        ASSERT_LE(lost, patch.removedStepIDs.size());
        // Its steps stand in the project, in their order.
        auto position = after.begin();
        for (const auto& step : steps()) {
            position = std::ranges::find(
                position, after.end(), step.labelText, &QuillfernProjectPlanItem::title);
            ASSERT_NE(position, after.end()) << "turn " << turn;
        }
    }
}

}
