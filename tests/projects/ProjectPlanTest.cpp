#include "projects/ProjectPlan.h"
#include "ProjectFixtures.h"

#include <gtest/gtest.h>

namespace {

using Status = QuillfernProjectPlanItemStatus;
using Items = std::vector<QuillfernProjectPlanItem>;
using Metadata = std::map<QString, QString>;

class ProjectPlan : public testing::Test {
protected:
    ProjectPlan()
    {
        writable(store.projects).set({project(1, "Garden", 0)});
        writable(store.sessions)
            .set({session(11, 1, "Session 1", 0), session(12, 1, "Session 2", 5)});
    }
    std::optional<QuillfernProjectMessage> record(const Items& previous, const Items& updated)
    {
        return recordPlanUpdate(store, uuid(1), previous, updated, at(60));
    }
    QuillfernProjectStore store;
};

TEST_F(ProjectPlan, IsReplacedAsAWhole)
{
    writable(store.planItems).set({planItem(1, 1, "Old", 0), planItem(2, 2, "Other", 0)});
    const auto kept = replacePlanItems(store,
        {planItem(5, 9, "Plant", 2, Status::Active), planItem(4, 9, "Dig", 1, Status::Active),
            planItem(3, 9, " ", 0, Status::Active)},
        uuid(1), at(60));
    EXPECT_EQ(titles(kept), QStringList({"Dig", "Plant"}));
    EXPECT_EQ(kept[0].updatedAt, at(60));
    EXPECT_EQ(kept, store.planItemsForProject(uuid(1)));
    EXPECT_EQ(titles(store.planItems()), QStringList({"Other", "Dig", "Plant"}));
    EXPECT_EQ(store.project(uuid(1))->activePlanItemID, uuid(4));
    EXPECT_EQ(store.project(uuid(1))->updatedAt, at(60));
}

TEST_F(ProjectPlan, FollowsItsChallenge)
{
    store.updateProject(uuid(1), [](auto& project) {
        project.sourceType = QuillfernProjectSourceType::ChallengeTemplate;
        project.sourceSlug = "launch";
    });
    const ChallengeRecord record{.id = "launch",
        .milestones = {{.milestoneNumber = 1, .dayStart = 1, .dayEnd = 4},
            {.milestoneNumber = 2, .dayStart = 4, .dayEnd = 6},
            {.milestoneNumber = 3, .dayStart = 6, .dayEnd = 9},
            {.milestoneNumber = 4, .dayStart = 9, .dayEnd = 9, .completionReflection = "Good"}},
        .currentDay = 5,
        .activeCheckpointID = "c1",
        .completedCheckpointIDs = {"c1", "c2"},
        .completedStepIDs = {"s1"}};
    EXPECT_FALSE(applyChallengeProgress(store, record, at(60))) << "no plan";

    struct Case {
        Metadata metadata;
        Status status;
    };
    const std::vector<Case> cases{{{{"milestone_number", "1"}}, Status::Done},
        {{{"milestone_number", "+2"}}, Status::Active},
        {{{"milestone_number", "3"}}, Status::Pending}, {{{"milestone_number", "4"}}, Status::Done},
        {{{"milestone_number", "5"}}, Status::Blocked},
        {{{"milestone_number", "2 "}}, Status::Blocked},
        {{{"milestone_number", "9223372036854775809"}}, Status::Blocked}, {{}, Status::Blocked},
        {{{"challenge_checkpoint_id", "c1"}}, Status::Done},
        {{{"challenge_checkpoint_id", "c3"}, {"milestone_number", "1"}}, Status::Pending},
        {{{"challenge_step_id", "s1"}}, Status::Done},
        {{{"challenge_step_id", "s2"}, {"challenge_checkpoint_id", "c2"}}, Status::Pending}};
    Items items;
    for (const Case& c : cases)
        items.push_back(planItem(
            100 + int(items.size()), 1, "Item", qint64(items.size()), Status::Blocked, c.metadata));
    writable(store.planItems).set(items);

    const auto changed = applyChallengeProgress(store, record, at(60));
    ASSERT_TRUE(changed);
    for (std::size_t index = 0; index < cases.size(); ++index) {
        EXPECT_EQ((*changed)[index].status, cases[index].status) << index;
        EXPECT_EQ(
            (*changed)[index].updatedAt, cases[index].status == Status::Blocked ? at(0) : at(60));
    }
    EXPECT_EQ(store.project(uuid(1))->activePlanItemID, uuid(101));

    EXPECT_FALSE(applyChallengeProgress(store, record, at(90))) << "nothing moved";
    EXPECT_EQ(store.project(uuid(1))->updatedAt, at(60));
    store.updateProject(uuid(1), [](auto& project) { project.sourceSlug = "other"; });
    EXPECT_FALSE(applyChallengeProgress(store, {.id = "launch"}, at(90)));
}

TEST_F(ProjectPlan, TellsItsProgress)
{
    EXPECT_EQ(planProgressText(store, uuid(1)), "No plan yet");
    writable(store.planItems)
        .set({planItem(1, 1, "a", 0, Status::Done), planItem(2, 1, "b", 1, Status::Done),
            planItem(3, 1, "c", 2, Status::Skipped), planItem(4, 1, "d", 3, Status::Blocked)});
    EXPECT_EQ(planProgressText(store, uuid(1)), "3 of 4 plan items complete");
}

TEST_F(ProjectPlan, TellsWhatWasCheckedOff)
{
    store.updateProject(uuid(1), [](auto& project) { project.activeSessionID = uuid(11); });
    writable(store.messages).set({message(1, 11, 6, "earlier")});
    const Items before{planItem(1, 1, "Dig", 0), planItem(2, 1, "Plant", 1, Status::Active),
        planItem(3, 1, "Water", 2)};
    Items after = before;
    after[0].status = Status::Done;
    const auto message = record(before, after);
    ASSERT_TRUE(message);
    EXPECT_EQ(message->text,
        "Checked off: Dig\n\nCurrent plan:\n- [done] Dig\n- [active] Plant\n- [pending] Water");
    EXPECT_EQ(message->metadata,
        (Metadata{{"event", "plan_items_completed"}, {"plan_item_count", "3"},
            {"completed_item_count", "1"}, {"blocked_item_count", "0"},
            {"skipped_item_count", "0"}}));
    EXPECT_EQ(message->sessionID, uuid(11));
    EXPECT_EQ(message->sequence, 7);
    EXPECT_EQ(message->role, QuillfernProjectMessageRole::System);
    EXPECT_EQ(message->kind, QuillfernProjectMessageKind::PlanUpdate);
    EXPECT_EQ(store.messages().back(), *message);
    EXPECT_EQ(store.project(uuid(1))->updatedAt, at(60));
}

TEST_F(ProjectPlan, NamesTheMostImportantChange)
{
    const Items two{planItem(1, 1, "a", 0), planItem(2, 1, "b", 1)};
    Items swapped{two[1], two[0]};
    swapped[0].sortOrder = 0;
    swapped[1].sortOrder = 1;
    const auto five = [](Status first, Status last) {
        Items items;
        for (int index = 0; index < 5; ++index)
            items.push_back(
                planItem(index, 1, QString(QChar('a' + index)), index, index < 4 ? first : last));
        return items;
    };
    Items done = two;
    done[1].status = Status::Done;
    done[1].metadata = {{"working_plan_title", "Spring"}};

    struct Case {
        Items previous;
        Items updated;
        const char* firstLine;
        const char* event;
        const char* counts; // done, blocked, skipped
    };
    for (const Case& c : {Case{{}, done, "Created plan: Spring", "plan_created", "0 0 0"},
             {two, {}, "Cleared the current plan.", "plan_cleared", "0 0 0"},
             {two, swapped, "Updated plan: Garden", "plan_updated", "0 0 0"},
             {five({}, {}), five(Status::Done, Status::Blocked), "Checked off 4 items: a, b, c",
                 "plan_items_completed", "4 1 0"},
             {five({}, {}), five(Status::Blocked, Status::Skipped),
                 "Marked 4 items blocked: a, b, c", "plan_items_blocked", "0 4 1"},
             {five({}, {}), five({}, Status::Skipped), "Skipped: e", "plan_items_skipped",
                 "0 0 1"}}) {
        const auto message = record(c.previous, c.updated);
        ASSERT_TRUE(message) << c.event;
        EXPECT_EQ(message->text.section('\n', 0, 0), c.firstLine);
        EXPECT_EQ(message->text.contains("\n\nCurrent plan:\n- ["), !c.updated.empty());
        const auto value = [&](const char* key) { return message->metadata.at(key); };
        EXPECT_EQ(value("event"), c.event);
        EXPECT_EQ(QStringList({value("completed_item_count"), value("blocked_item_count"),
                                  value("skipped_item_count")})
                      .join(' '),
            c.counts);
    }
}

TEST_F(ProjectPlan, FindsTheEarlierVersionOfAnItem)
{
    const auto countDone = [this](const Items& previous, const Items& updated) {
        const auto message = record(previous, updated);
        return message ? message->metadata.at("completed_item_count") : "no message";
    };
    const auto done = [](int id, const QString& title, int order, Metadata metadata = {}) {
        return planItem(id, 1, title, order, Status::Done, std::move(metadata));
    };
    const Items twins{planItem(1, 1, "a", 0), planItem(2, 1, "a", 1)};
    const auto open = planItem(8, 1, "open", 0);

    EXPECT_EQ(countDone(twins, {done(9, "new", 0)}), "0");
    EXPECT_EQ(countDone(twins, {open, done(9, "a", 1)}), "1") << "the same place";
    EXPECT_EQ(countDone(twins, {open, open, done(9, "a", 2)}), "0") << "either could be meant";
    EXPECT_EQ(countDone({twins[0]}, {open, open, done(9, "a", 2)}), "1") << "the only one alike";
    EXPECT_EQ(countDone({twins[0]}, {done(8, "a", 0), done(9, "a", 1)}), "1") << "used once";
    EXPECT_EQ(countDone({planItem(1, 1, "a", 0, {}, {{"challenge_step_id", " s  1"}}), open},
                  {open, done(9, "b", 1, {{"challenge_step_id", "s 1 "}})}),
        "1")
        << "the same step";
}

TEST_F(ProjectPlan, IsUnchangedWhenItReadsAsBefore)
{
    const Items before{planItem(1, 1, "a", 0)};
    Items after{planItem(2, 1, "a", 0, {}, {{"estimated_minutes", "5"}}), planItem(3, 1, " ", 1)};
    after[0].detail = "";
    after[0].updatedAt = at(9);
    EXPECT_FALSE(record(before, after));
    after[0].metadata["working_plan_title"] = "Spring";
    EXPECT_TRUE(record(before, after));
}

TEST_F(ProjectPlan, GoesToAnActiveSessionOfTheProject)
{
    const Items items{planItem(1, 1, "a", 0)};
    store.updateProject(uuid(1), [](auto& project) { project.activeSessionID = uuid(99); });
    EXPECT_EQ(record({}, items)->sessionID, uuid(12)) << "the latest";
    writable(store.sessions).set({});
    EXPECT_FALSE(record({}, items));
}

TEST_F(ProjectPlan, ListsAtMostFortyItemsAndCutsLongTexts)
{
    Items items;
    for (int index = 0; index < 41; ++index) items.push_back(planItem(index, 1, "x", index));
    const QString text = record({}, items)->text;
    EXPECT_TRUE(text.endsWith("- [pending] x\n- ... 1 more items"));
    EXPECT_EQ(text.count("- [pending]"), 40);
    items[0].title = QString(20000, 'x');
    EXPECT_EQ(record({}, items)->text.size(), 16000);
}

}
