#include "memory/LooseComparison.h"
#include "memory/QuillfernWorkingContextManager.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;
using Plan = QuillfernWorkingPlan;
using Snapshot = QuillfernWorkingContextSnapshot;
using Work = QuillfernWorkingContextManager::Work;
using enum GeminiLiveTodoTaskStatus;

class WorkingContextManager : public testing::Test {
protected:
    WorkingContextManager()
    {
        manager.onSnapshotChanged = [this] { ++changes; };
    }

    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(10, 0), Qt::UTC)};
    std::optional<Work> work;
    QuillfernWorkingContextManager manager{clock, [this] { return work; }};
    int changes = 0;
};

const QString site = "0F8FAD5B-D9CB-469F-A165-70867728950E";
const QString video = "1F8FAD5B-D9CB-469F-A165-70867728950E";

TEST_F(WorkingContextManager, TellsTheModelWhatTheUserIsDoing)
{
    EXPECT_EQ(manager.promptText(),
        "Working summary: No durable workflow summary yet.\n\nActive plan: None.\n\nRecent events: "
        "None.");

    work = {site, " Building\na site ",
        Plan{.titleText = "",
            .steps = {{"a", "Buy a domain", "example.org", Done}, {"b", "Upload"}}}};
    manager.applyTurn(" \n", "Use  this host", {"Chose a host", " "});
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
        manager.applyTurn("q" + QString::number(turn), "a" + QString::number(turn));
    EXPECT_EQ(manager.currentSnapshot().recentEvents.size(), 14u);
    EXPECT_TRUE(manager.promptText().endsWith(
        "Recent events:\n- [user_question] q18\n- [assistant_answer] a18\n"
        "- [user_question] q19\n- [assistant_answer] a19\n- [user_question] q20\n- "
        "[assistant_answer] a20"));
    EXPECT_EQ(changes, 20);

    clock.advance(1s);
    manager.applyTurn("", "", {" "});
    EXPECT_EQ(changes, 21) << "the time of a turn counts";
    EXPECT_EQ(manager.currentSnapshot().updatedAt, clock.now());
}

TEST_F(WorkingContextManager, TellsOnlyOfTheProjectAtWork)
{
    manager.replaceSnapshot(
        Snapshot{.recentEvents = {{"2F8FAD5B-D9CB-469F-A165-70867728950E",
                     QuillfernWorkingContextEventKind::UserQuestion, "Older version", clock.now()}},
            .activePlan = Plan{.titleText = "Stored", .steps = {{"a", "A"}}}});
    work = {video, "", {}};
    manager.applyTurn("Site?", "", {}, site);
    manager.applyTurn("Video?", "", {}, video);
    const auto events = [&] {
        QStringList texts;
        for (const auto& event : manager.currentSnapshot().recentEvents) texts += event.text;
        return texts.join(' ');
    };
    EXPECT_EQ(events(), "Older version Video?");
    work->projectID = site;
    EXPECT_EQ(events(), "Older version Site?");

    // What is stored comes back the same.
    const auto stored = manager.currentSnapshot();
    EXPECT_EQ(stored.activePlan, std::nullopt);
    manager.replaceSnapshot(fromJson<Snapshot>(toJson(stored)));
    EXPECT_EQ(manager.currentSnapshot().recentEvents, stored.recentEvents);

    work.reset(); // the project has been deleted
    EXPECT_EQ(events(), "Older version");
}

TEST_F(WorkingContextManager, TakesAStoredContextSilently)
{
    manager.replaceSnapshot(Snapshot{.schemaVersion = 2, .updatedAt = clock.now().addDays(-1)});
    EXPECT_EQ(manager.currentSnapshot(), Snapshot{.updatedAt = clock.now().addDays(-1)});
    manager.replaceSnapshot({});
    EXPECT_EQ(manager.currentSnapshot(), Snapshot{.updatedAt = clock.now()});
    EXPECT_EQ(changes, 0);
}

TEST(LooseComparison, RecognisesAChallengeByWhatItsPlanSays)
{
    ChallengeProgressSnapshot piano;
    piano.challengeID = "y";
    piano.title = "Learn piano";
    ChallengeProgressSnapshot detailed;
    detailed.challengeID = "x";
    detailed.title = "Other words";
    ChallengeMilestone milestone;
    milestone.title = "Practise the scales";
    milestone.summary = "Record a first melody";
    detailed.milestones = {milestone};

    for (const auto& [title, step, isRecognised] :
        std::vector<std::tuple<const char*, const char*, bool>>{{"Learn piano!", "A", true},
            {"Learn", "A", true}, {"Go", "Buy some bread", false},
            {"Go", "Practise the scales, record a first melody", true},
            {"Go", "Practise the scales", false}}) {
        const GeminiLiveTodoPlan plan{title, {}, {{"a", step}}};
        EXPECT_EQ(planBelongsToChallenge(plan, piano) || planBelongsToChallenge(plan, detailed),
            isRecognised)
            << title << step;
    }
}

TEST(LooseComparison, KnowsAStepAgain)
{
    struct Case {
        GeminiLiveTodoTask one;
        GeminiLiveTodoTask other;
        bool isSame;
    };
    for (const Case& c : {Case{{"2", "Open a terminal"}, {"2", "Choose the subject"}, false},
             {{"open-a-terminal", "Open a terminal"}, {"open-a-terminal", "打開終端機"}, true},
             {{"a", "開始"}, {"b", "開始"}, true}, {{"a", "開始"}, {"b", "結束"}, false},
             {{"a", "訂機票"}, {"b", "預訂機票"}, true},
             {{"a", "訂機票"}, {"b", "訂火車票"}, false}, {{"a", "訂票"}, {"b", "預訂車票"}, false},
             {{"a", "Write the first post"}, {"b", "write your first blog post"}, true},
             {{"a", "Write the first post"}, {"b", "Write the script"}, false},
             {{"a", "Publish"}, {"b", "Publish the blog"}, true},
             {{"a", "Call Ann"}, {"b", "Call Tom"}, false},
             {{"a", "Put out the bin"}, {"b", "Put out the dog"}, false},
             {{"a", "Kauf die Milch"}, {"b", "Kauf die Eier"}, false},
             {{"a", "Appeler les parents"}, {"b", "Appeler les voisins"}, false},
             {{"a", "Read chapter 1"}, {"b", "Read chapter 4"}, false},
             {{"a", "Read chapter 1"}, {"b", "Read the first chapter"}, true},
             {{"a", "2. Read chapter 1"}, {"b", "Step 3: Read chapter 1"}, true},
             {{"a", "Run 2.5 km"}, {"b", "Run 3.5 km"}, false},
             {{"a", "Bake for 20 minutes"}, {"b", "Bake 20 minutes at 180 degrees"}, true}})
        EXPECT_EQ(isSameStep(c.one, c.other), c.isSame)
            << qPrintable(c.one.labelText + " | " + c.other.labelText);
}

}
