#include "projects/PlanSteps.h"
#include "ProjectFixtures.h"
#include "base/Ids.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using Action = QuillfernWorkingPlanPatchAction;
using Patch = QuillfernWorkingPlanPatch;
using Step = GeminiLiveTodoTask;
using enum GeminiLiveTodoTaskStatus;

// Items "1", "2" and so on, known by these names.
PlanItems planOf(int count, int active = 1)
{
    PlanItems items;
    for (int number = 1; number <= count; ++number) {
        const QString name = QString::number(number);
        items.push_back(planItem(number, 1, "Step " + name, number,
            number == active ? Active : Pending, {{"working_plan_step_id", name}}));
    }
    return items;
}

GeminiLiveTodoPlan seen(const PlanItems& items) { return *visiblePlan(project(1, "P", 0), items); }

QString idsOf(const PlanItems& items)
{
    QStringList ids;
    for (const auto& item : items) {
        const auto id = item.metadata.find("working_plan_step_id");
        ids += id == item.metadata.end() ? item.title : id->second;
    }
    return ids.join(' ');
}

QString statusesOf(const PlanItems& items)
{
    QStringList statuses;
    for (const auto& item : items) statuses += nameOf(item.status);
    return statuses.join(' ');
}

PlanItems patched(const Patch& patch, const PlanItems& items)
{
    return patchedItems(items, patch, items, at(60));
}

TEST(PlanSteps, ShowsNineAroundTheNextOne)
{
    struct Case {
        int count;
        int active;
        int first;
        std::size_t steps;
    };
    for (const Case& c :
        {Case{12, 11, 4, 9}, {12, 3, 1, 9}, {12, 6, 2, 9}, {9, 9, 1, 9}, {2, 2, 1, 2}}) {
        const auto plan = seen(planOf(c.count, c.active));
        EXPECT_EQ(plan.tasks.size(), c.steps);
        EXPECT_EQ(plan.tasks[0].id, QString::number(c.first));
        EXPECT_EQ(plan.activeTaskID, QString::number(c.active));
    }
    EXPECT_FALSE(visiblePlan({}, {}));
}

TEST(PlanSteps, AreSeenAsTheyAreKnownOutside)
{
    auto garden = project(1, "Garden", 0);
    garden.activePlanItemID = uuid(6);
    PlanItems items{planItem(4, 1, " Dig\n deep ", 0, Done, {{"working_plan_title", " "}}),
        planItem(5, 1, "Plant", 1, Active,
            {{"working_plan_title", " Spring \n work "}, {"working_plan_step_id", "Two"}}),
        planItem(6, 1, "Water", 2, Active, {{"working_plan_step_id", "two"}})};
    items[1].detail = "Beans";
    const QString third = formatUuid(uuid(6)).toLower();
    EXPECT_EQ(visiblePlan(garden, items),
        (GeminiLiveTodoPlan{"Spring work", third,
            {{formatUuid(uuid(4)).toLower(), "Dig deep", {}, Done},
                {"two", "Plant", "Beans", Active}, {third, "Water", {}, Active}}}));
    for (auto& item : items) item.status = Blocked;
    items[0].status = Done;
    EXPECT_EQ(visiblePlan(garden, items)->activeTaskID, "two") << "what is blocked comes next";
    EXPECT_TRUE(visiblePlan(garden, items)->hasOpenTask());
    for (auto& item : items) item.status = Skipped;
    EXPECT_FALSE(visiblePlan(garden, items)->hasOpenTask());
}

TEST(PlanSteps, AreThoseOfThePlanWhenHalfOfThemAre)
{
    const PlanItems blog = itemsOf(
        {{"1", "Choose the subject"}, {"2", "Write the first post"}, {"3", "Publish the blog"}},
        "Blog", at(0));
    const auto areOfBlog = [&](const QStringList& labels) {
        PlanSteps steps;
        for (const QString& label : labels)
            steps.push_back({QString::number(steps.size() + 1), label});
        return areStepsOf(blog, steps);
    };
    EXPECT_TRUE(areOfBlog({"Write your first post"}));
    EXPECT_TRUE(areOfBlog({"Publish the blog", "Tell everyone"}));
    EXPECT_FALSE(areOfBlog({"Publish the video", "Record the voice", "Cut it"}));
    EXPECT_FALSE(areOfBlog({}));
    EXPECT_FALSE(areStepsOf({}, {{"1", "A"}}));
}

TEST(PlanSteps, TakeOverOnlyTheProgressOfAShownPlan)
{
    const PlanItems existing = itemsOf({{"a", "Create database schema"}, {"b", "Write the tests"},
                                           {"c", "Deploy app"}, {"d", "Tell everyone"}},
        "Plan", at(0));
    struct Case {
        const char* name;
        PlanSteps shown;
        const char* active;
        const char* statuses;
    };
    for (const Case& c : {
             Case{"by id", {{"b", "Other words", {}, Done}}, "", "pending done pending pending"},
             {"by likeness",
                 {{"x", "Tests", {}, Done}, {"y", "Design the schema for database", {}, Active}},
                 "x", "active done pending pending"},
             {"ambiguous", {{"x", "Tests", {}, Done}, {"y", "The tests", {}, Pending}}, "",
                 "pending pending pending pending"},
             {"by position",
                 {{"x", "Uno", {}, Done}, {"y", "Dos", {}, Skipped}, {"z", "Tres", {}, Active}}, "",
                 "done skipped active pending"},
             {"nothing in common", {{"x", "Uno"}, {"y", "Dos"}}, "",
                 "pending pending pending pending"},
             {"the active one", {{"a", "A", {}, Done}, {"c", "C"}}, "c",
                 "done pending active pending"},
         }) {
        const auto items = withProgress(existing, {"Shown", c.active, c.shown});
        EXPECT_EQ(statusesOf(items), c.statuses) << c.name;
        EXPECT_EQ(items[1].title, "Write the tests");
    }
}

TEST(PlanSteps, StayDoneWhenAListBeginsAnew)
{
    PlanItems items = planOf(3, 3);
    items[0].status = items[1].status = Done;
    const GeminiLiveTodoPlan anew{
        "P", "1", {{"1", "Step 1", {}, Active}, {"2", "Step 2"}, {"3", "Step 3"}}};
    EXPECT_EQ(statusesOf(withProgress(items, anew)), "done done pending");
    EXPECT_EQ(statusesOf(patched({.action = Action::Replace, .steps = anew.tasks}, items)),
        "done done pending");

    GeminiLiveTodoPlan again = anew;
    again.tasks[0].status = Done;
    again.tasks[1].status = Active;
    EXPECT_EQ(statusesOf(withProgress(items, again)), "done active pending") << "asked for";
}

TEST(PlanSteps, AreReplacedByAPatch)
{
    const PlanItems items = planOf(20);
    // The plan's author saw nine of them.
    const auto reordered =
        patched({.steps = {{"x", "Step 3"}, {"y", "Step 1"}, {"z", "New"}}}, items);
    EXPECT_EQ(idsOf(reordered), "3 1 z 10 11 12 13 14 15 16 17 18 19 20");
    EXPECT_EQ(reordered[0].id, items[2].id);

    const auto other = patched(
        {.titleText = " New\nplan ", .activeStepID = "b", .steps = {{"a", "A"}, {"b", "B"}}},
        items);
    EXPECT_EQ(idsOf(other), "a b 10 11 12 13 14 15 16 17 18 19 20");
    EXPECT_EQ(seen(other).titleText, "New plan");
    EXPECT_TRUE(statusesOf(other).startsWith("pending active pending"));
}

// Its author saw nine of them.
TEST(PlanSteps, OutOfSightAreMeantOnlyByTheirOwnWords)
{
    PlanItems items = planOf(12);
    items[10].title = "Send the invoice to Miller at 9:00";
    const auto changed = [&](const QString& added) {
        PlanSteps list = seen(items).tasks;
        list.push_back({"step-11", added});
        return titles(patched({.action = Action::Replace, .steps = list}, items));
    };
    for (const char* added : {"Send the invoice to Baker", "Send the invoice to Miller at 10:00",
             "Invoice", "Send the invoice"}) {
        QStringList all = titles(items);
        all.insert(9, added);
        EXPECT_EQ(changed(added), all);
    }
    const QString same = "send invoice to Miller at 9:00.";
    EXPECT_EQ(changed(same).size(), 12);
    EXPECT_EQ(changed(same)[9], same);
}

// The next step of a plan is called "10" by its author, who saw nine.
TEST(PlanSteps, OutOfSightAreNotMeantByTheirNumbers)
{
    const Step call{"10", "Call", {}, Active}, pay{"11", "Pay"};
    const auto withList = [](PlanSteps steps, const Step& last) {
        steps.push_back(last);
        return steps;
    };
    const struct {
        const char* name;
        Patch patch;
        QStringList added; // behind the third one
        const char* next;
    } cases[] = {
        {"added", {.activeStepID = "10", .insertedSteps = {{call, "3"}}}, {"Call"}, "Call"},
        {"two of them", {.activeStepID = "10", .insertedSteps = {{call, "3"}, {pay, "10"}}},
            {"Call", "Pay"}, "Call"},
        {"changed and added",
            {.activeStepID = "10", .updatedSteps = {call}, .insertedSteps = {{call, "3"}}},
            {"Call"}, "Call"},
        {"only named", {.activeStepID = "10"}, {}, "Step 1"},
        {"in the list",
            {.activeStepID = "10", .steps = withList(seen(planOf(3)).tasks, {"10", "Call"})},
            {"Call"}, "Call"},
        {"by its own words", {.activeStepID = "10", .updatedSteps = {{"10", "Step 10"}}}, {},
            "Step 10"},
    };
    for (const int count : {9, 12})
        for (const auto& each : cases) {
            PlanItems items = planOf(count);
            QStringList all = titles(items);
            if (!each.patch.steps.empty()) all.remove(3, 6); // they were seen, and left out
            for (const QString& title : each.added)
                all.insert(3 + each.added.indexOf(title), title);
            const auto after = patched(each.patch, items);
            EXPECT_EQ(titles(after), all) << each.name << count;
            const auto active = std::ranges::find(after, Active, &QuillfernProjectPlanItem::status);
            EXPECT_EQ(active->title, titles(after).contains(each.next) ? each.next : "Step 1")
                << each.name << count;
        }
}

// As a planner changes them, which sees nine and names them all again.
TEST(PlanSteps, OfALongPlanAllStayBesideAChange)
{
    std::mt19937 random(11);
    const auto oneOf = [&](const QStringList& all) {
        return all[qsizetype(random() % all.size())];
    };
    const auto anyLabel = [&] {
        return oneOf({"Send the invoice to ", "Call ", "Write to ", "Pack for "})
            + oneOf({"Miller", "Baker", "Ann", "Tom", "the Smiths", "Carl", "Eve", "Frank"});
    };
    for (int turn = 0; turn < 2000; ++turn) {
        std::set<QString> labels;
        while (labels.size() < 14) labels.insert(anyLabel());
        QStringList order(labels.begin(), labels.end());
        std::ranges::shuffle(order, random);
        const QString added = order.takeLast();
        PlanSteps steps;
        const auto done = std::ssize(order) * std::ptrdiff_t(random() % 3) / 3;
        for (const QString& label : order)
            steps.push_back({QString::number(steps.size() + 1), label, {},
                std::ssize(steps) < done ? Done : Pending});
        const PlanItems items = itemsOf(steps, "Plan", at(0));

        PlanSteps list = seen(items).tasks;
        const auto open = std::ranges::find(list, Pending, &Step::status) - list.begin();
        const auto place = open + std::ptrdiff_t(random() % (list.size() - std::size_t(open) + 1));
        const bool isRemoved = random() % 2 && place < std::ssize(list);
        QStringList expected = order;
        if (isRemoved) {
            expected.removeOne(list[place].labelText);
            list.erase(list.begin() + place);
        } else {
            const QString before = place ? list[place - 1].labelText : QString();
            expected.insert(expected.indexOf(before) + 1, added);
            list.insert(list.begin() + place, {"10", added});
        }
        const PlanItems after = patched({.action = Action::Replace, .steps = list}, items);
        ASSERT_EQ(titles(after), expected) << turn << " " << isRemoved << " " << place;
        ASSERT_EQ(
            std::ranges::count_if(after, isComplete, &QuillfernProjectPlanItem::status), done);
    }
}

TEST(PlanSteps, BeginAnewWithTheFirstOne)
{
    for (const int count : {3, 9, 10, 12}) {
        PlanItems items = planOf(count);
        PlanSteps all;
        for (auto& item : items) {
            all.push_back({QString::number(all.size() + 1), item.title});
            item.status = Done;
        }
        GeminiLiveTodoPlan shown = seen(items); // the last ones
        EXPECT_EQ(statusesOf(withProgress(items, shown)), statusesOf(items)) << "only looked at";
        for (auto& step : shown.tasks) step.status = Pending;
        shown.tasks[0].status = Active;
        shown.activeTaskID = shown.tasks[0].id;
        all[0].status = Active;
        const QString begun = "active" + QString(" pending").repeated(count - 1);
        EXPECT_EQ(statusesOf(withProgress(items, shown)), begun);
        for (const PlanSteps& steps : {shown.tasks, all}) {
            const auto anew = patched(
                {.action = Action::Replace, .activeStepID = steps[0].id, .steps = steps}, items);
            EXPECT_EQ(statusesOf(anew), begun);
            EXPECT_EQ(idsOf(anew), idsOf(items));
        }
    }
}

TEST(PlanSteps, OfTheSameKindAreTwoWhereOneIsDone)
{
    const PlanItems blog =
        itemsOf({{"1", "Write the first post", {}, Done}, {"2", "Call Ann at 9:00", "At work"}},
            "Blog", at(0));
    const struct {
        const char* name;
        PlanSteps list;
        QStringList titles;
        const char* statuses;
    } cases[] = {
        {"the next one is new",
            {{"1", "Write the first post", {}, Done}, {"2", "Write the second post"},
                {"3", "Call Ann at 9:00"}},
            {"Write the first post", "Write the second post", "Call Ann at 9:00"},
            "done pending pending"},
        {"only what is open is named", {{"2", "Call Ann at 9:00"}, {"3", "Write the second post"}},
            {"Write the first post", "Call Ann at 9:00", "Write the second post"},
            "done pending pending"},
        {"the finished one is reworded", {{"1", "Write first post", {}, Done}, {"2", "Call Ann"}},
            {"Write first post", "Call Ann"}, "done pending"},
        {"the open one is reworded and done",
            {{"1", "Write the first post", {}, Done}, {"2", "Call Ann again", {}, Done}},
            {"Write the first post", "Call Ann again"}, "done done"},
        {"the tick is forgotten", {{"1", "Write first post."}, {"2", "Call Ann"}},
            {"Write first post.", "Call Ann"}, "done pending"},
        {"another hour", {{"2", "Call Ann at 10:00"}},
            {"Write the first post", "Call Ann at 10:00"}, "done pending"},
    };
    for (const auto& each : cases) {
        const auto items = patched({.action = Action::Replace, .steps = each.list}, blog);
        EXPECT_EQ(titles(items), each.titles) << each.name;
        EXPECT_EQ(statusesOf(items), each.statuses) << each.name;
        const auto ann = std::ranges::find(items, blog[1].id, &QuillfernProjectPlanItem::id);
        ASSERT_NE(ann, items.end()) << each.name;
        EXPECT_EQ(ann->detail, "At work") << each.name;
    }

    const PlanItems languages = itemsOf({{"1", "Learn C", {}, Done}}, "Languages", at(0));
    for (const char* next : {"Learn C++", "Learn C#", "Learn D"}) {
        const auto items = patched({.action = Action::Replace, .steps = {{"2", next}}}, languages);
        EXPECT_EQ(titles(items), (QStringList{"Learn C", next}));
        EXPECT_EQ(statusesOf(items), "done pending") << next;
    }
}

// "Let it rise", as "Rise*" where it is done
PlanSteps stepsIn(const QString& text)
{
    PlanSteps steps;
    for (QString label : text.split(' ')) {
        const bool isDone = label.endsWith('*');
        if (isDone) label.chop(1);
        steps.push_back(
            {"own-" + QString::number(steps.size() + 1), label, {}, isDone ? Done : Pending});
    }
    return steps;
}

QString textOf(const PlanItems& items)
{
    QStringList texts;
    for (const auto& item : items) texts += item.title + (isComplete(item.status) ? "*" : "");
    return texts.join(' ');
}

TEST(PlanSteps, CalledTheSameAreChangedInTheirOrder)
{
    const QString bread = "Mix* Rise* Knead* Rise Bake";
    const struct {
        QString plan, list, changed;
    } cases[] = {
        {bread, "Rise Butter Bake", "Mix* Rise* Knead* Rise Butter Bake"},
        {bread, "Mix* Rise* Knead* Rise Butter Bake", "Mix* Rise* Knead* Rise Butter Bake"},
        {bread, "Mix* Rise* Knead* Rise Bake Rise", "Mix* Rise* Knead* Rise Bake Rise"},
        {bread, "Mix* Rise* Knead* Bake", "Mix* Rise* Knead* Bake"},
        {"Run* Rest* Run* Rest Run Rest", "Run* Rest* Run* Rest Run Rest Eat",
            "Run* Rest* Run* Rest Run Rest Eat"},
        {"Run* Rest* Run* Rest Run Rest", "Rest Run Stretch Rest",
            "Run* Rest* Run* Rest Run Stretch Rest"},
        // The first one is out of sight.
        {"Water* B* C* D* E* F* G* H* I J K L", "D* E* F* G* H* I Water J K L",
            "Water* B* C* D* E* F* G* H* I Water J K L"},
        {"A* B* C* D E F", "A* B* C* D1 D2 E1 E2 F1 F2", "A* B* C* D1 D2 E1 E2 F1 F2"},
    };
    for (const auto& each : cases) {
        PlanItems items = itemsOf(stepsIn(each.plan), "Plan", at(0));
        const PlanSteps list = stepsIn(each.list);
        for (int time = 0; time < 3; ++time) {
            items = patched({.action = Action::Replace, .steps = list}, items);
            EXPECT_EQ(textOf(items), each.changed) << qPrintable(each.list) << time;
        }
    }
}

// As a live model ticks them, which repeats the list of the bar or has ids of its own.
TEST(PlanSteps, CalledTheSameAreTickedOneAfterTheOther)
{
    const QString training = "Run Rest Run Rest Run Rest Run Rest Run Rest Eat";
    const QString garden = "Water Sow Dig Weed Rake Cut Mow Water Plant Feed Tidy Sit";
    for (const QString& plan : {training, garden})
        for (const bool hasOwnIDs : {false, true}) {
            PlanItems items = itemsOf(stepsIn(plan), "Plan", at(0));
            for (std::size_t done = 1; done <= items.size(); ++done) {
                GeminiLiveTodoPlan shown = seen(items);
                const auto current = std::ranges::find(shown.tasks, shown.activeTaskID, &Step::id);
                current->status = Done;
                const auto next = std::ranges::find_if_not(
                    shown.tasks, [](const Step& step) { return isComplete(step.status); });
                if (next != shown.tasks.end()) next->status = Active;
                if (hasOwnIDs)
                    for (Step& step : shown.tasks)
                        step.id = QString::number(&step - shown.tasks.data() + 1);
                shown.activeTaskID =
                    next == shown.tasks.end() ? std::nullopt : std::optional(next->id);
                items = withProgress(items, shown);
                for (std::size_t at = 0; at < items.size(); ++at)
                    ASSERT_EQ(isComplete(items[at].status), at < done)
                        << qPrintable(textOf(items)) << hasOwnIDs;
            }
        }
}

TEST(PlanSteps, AreTickedOnceByAListInOtherWords)
{
    const PlanItems scanner = itemsOf(stepsIn("Unpack Connect Scan"), "Scanner", at(0));
    const PlanSteps list{{"1", "Connect", {}, Done}, {"2", "Remove the tape"}, {"3", "Scan"}};
    EXPECT_EQ(textOf(withProgress(scanner, {.tasks = list})), "Unpack Connect* Scan");
}

TEST(PlanSteps, AreUpdatedOnlyWhereAPatchNamesThem)
{
    PlanItems items = planOf(3);
    items[1].detail = QString(2000, 'x') + "\nAnd more";
    items[2].title = "Step 3 " + QString(200, 'x');
    Step second = seen(items).tasks[1];
    second.labelText = "New";
    second.status = Done;
    second.id = " 2";
    Step third = seen(items).tasks[2]; // as far as it is seen
    third.id = "an-id-of-its-own";
    third.status = Done;
    const auto updated = patched(
        {.updatedSteps = {{"", "Nameless"}, {"9", "Unknown"}, {"1", " ", {}, Done}, second, third}},
        items);
    EXPECT_EQ(titles(updated), QStringList({"Step 1", "New", items[2].title}));
    EXPECT_EQ(updated[1].detail, items[1].detail) << "what was only shortened is kept whole";
    EXPECT_EQ(statusesOf(updated), "active done done");
}

TEST(PlanSteps, AreInsertedAndRemoved)
{
    const Step added{"new", "New"};
    for (const auto& [patch, count, ids] : std::vector<std::tuple<Patch, int, const char*>>{
             {{.insertedSteps = {{added, "1"}}}, 2, "1 new 2"},
             {{.insertedSteps = {{added, "unknown"}}}, 2, "1 2 new"},
             {{.insertedSteps = {{{"2", "Again"}, "1"}, {{"x", " "}}}}, 2, "1 2"},
             {{.insertedSteps = {{{"", "One"}, "1"}, {{"?", "Two"}}}}, 2, "1 One 2 Two"},
             {{.insertedSteps = {{added}}}, 12, "1 2 3 4 5 6 7 8 9 10 11 12 new"},
             {{.insertedSteps = {{{"10", "Step 10"}}}}, 12, "1 2 3 4 5 6 7 8 9 10 11 12"},
             {{.insertedSteps = {{{"10", "New"}}}}, 12, "1 2 3 4 5 6 7 8 9 10 11 12 New"},
             {{.insertedSteps = {{added}}, .removedStepIDs = {" 2 ", "", "x"}}, 3, "1 3 new"},
             {{.removedStepIDs = {"1", "2"}}, 2, ""}})
        EXPECT_EQ(idsOf(patched(patch, planOf(count))), ids);
}

// Whatever a patch does to the steps that are seen, nothing else is lost.
TEST(PlanSteps, ALatePatchUndoesNothingThatHappenedSince)
{
    const Patch firstIsDone{
        .updatedSteps = {{"1", "Step 1", {}, Done}, {"2", "Step 2", {}, Active}}};
    const Patch allDone{.action = Action::Complete};
    const Patch longer{.insertedSteps = {{{"3", "Step 3"}}}};
    const Patch rewritten{.steps = {{"1", "Sing"}, {"2", "Dance"}}};
    const struct {
        Patch meanwhile;
        Patch late;
        const char* statuses;
    } cases[] = {{{}, firstIsDone, "done active"},
        {{.updatedSteps = {{"2", "Step 2", {}, Skipped}}}, firstIsDone, "done skipped"},
        {{.updatedSteps = {{"2", "Step 2", {}, Skipped}}}, allDone, "done skipped"},
        {longer, firstIsDone, "done active pending"}, {longer, allDone, "done done pending"},
        {longer, rewritten, "pending pending pending"}, {rewritten, firstIsDone, "refused"},
        {rewritten, allDone, "refused"}};
    for (const auto& each : cases) {
        const auto items =
            patchedSince(planOf(2), patched(each.meanwhile, planOf(2)), each.late, at(90));
        EXPECT_EQ(items ? statusesOf(*items) : "refused", each.statuses) << &each - cases;
    }
    EXPECT_FALSE(patchedSince({}, planOf(2), firstIsDone, at(90))) << "there was no plan";

    const PlanItems seen = itemsOf({{"1", "Book a flight"}, {"2", "Pack"}}, "Trip", at(0));
    const PlanItems ticked = patched({.updatedSteps = {{"1", "Book a flight", {}, Done}}}, seen);
    const Patch clearer{.steps = {{"1", "Book the cheapest flight"}, {"2", "Pack"}}};
    EXPECT_EQ(statusesOf(*patchedSince(seen, ticked, clearer, at(90))), "done pending");

    const PlanItems piano = withPlanTitle(planOf(2), "Learn the piano");
    const Patch reworded{.titleText = "Piano for beginners", .steps = {{"1", "Step 1"}}};
    EXPECT_EQ(planTitle(*patchedSince(piano, piano, reworded, at(90))), "Learn the piano");
    const Patch added{.titleText = "Shopping list", .insertedSteps = {{{"3", "Buy milk"}}}};
    EXPECT_EQ(planTitle(*patchedSince(piano, piano, added, at(90))), "Learn the piano");
    const Patch renamed{.titleText = "Learn the organ"};
    EXPECT_EQ(planTitle(*patchedSince(piano, piano, renamed, at(90))), "Learn the organ");
}

// Who adds to them isn't told of them, and numbers the steps anew.
TEST(PlanSteps, ComeBehindAFinishedListInTheirOrder)
{
    const PlanItems scanner =
        itemsOf({{"1", "Unpack", {}, Done}, {"2", "Connect", {}, Done}, {"3", "Scan", {}, Done}},
            "Scanner", at(0));
    const Step open{"1", "Open"}, scan{"2", "Scan"};
    for (const PlanSteps& listed : {PlanSteps(), {open, scan}}) {
        const Patch more{.steps = listed, .insertedSteps = {{open}, {scan, "1"}}};
        EXPECT_EQ(textOf(*patchedSince(scanner, scanner, more, at(90))),
            "Unpack* Connect* Scan* Open Scan");
    }
    const Patch next{.activeStepID = "1", .updatedSteps = {open}, .insertedSteps = {{open}}};
    EXPECT_EQ(textOf(*patchedSince(scanner, scanner, next, at(90))), "Unpack* Connect* Scan* Open");
}

TEST(PlanSteps, RandomChanges)
{
    std::mt19937 random(7);
    PlanItems items = planOf(20, 5);
    for (int turn = 0; turn < 3000; ++turn) {
        const auto shown = seen(items).tasks;
        const auto any = [&] { return shown[random() % shown.size()]; };
        Patch patch;
        if (random() % 2) {
            auto step = any();
            step.labelText = "Changed " + QString::number(turn);
            patch.updatedSteps = {step};
        }
        if (random() % 2) {
            const QString id = "new-" + QString::number(turn);
            patch.insertedSteps = {{{.id = id, .labelText = id}, any().id}};
        }
        if (shown.size() > 3 && random() % 2) patch.removedStepIDs = {any().id};
        const PlanItems after = patched(patch, items);
        std::set<QUuid> ids;
        for (const auto& item : after) ASSERT_TRUE(ids.insert(item.id).second);
        const auto lost =
            std::ranges::count_if(items, [&](const auto& item) { return !ids.contains(item.id); });
        ASSERT_LE(lost, patch.removedStepIDs.size());
        ASSERT_EQ(after.size(), items.size() - lost + patch.insertedSteps.size());
        items = after;
    }
}

}
