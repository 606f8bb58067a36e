#include "challenges/ChallengeMilestoneManager.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace std::chrono_literals;

namespace {

using PhaseInsight = ChallengeMilestoneManager::PhaseInsight;
using Lists = ChallengeMilestoneManager::Lists;

class ChallengeMilestoneManagerTest : public testing::Test {
protected:
    ChallengeMilestoneManagerTest()
    {
        m_manager.onRecordPersisted = [this](const ChallengeRecord& record) {
            m_persisted.push_back(record);
            m_focusWhenPersisted = currentID();
        };
    }

    // Two weeks of days 1 to 7 and 8 to 14, each with one checkpoint of two steps. Begins now.
    ChallengeRecord challenge(const QString& id, const QString& title = "Launch") const
    {
        return ChallengeRecord::starting(id, title, 30,
            {{.milestoneNumber = 1,
                 .dayStart = 1,
                 .dayEnd = 7,
                 .checkpoints = {{.id = "plan", .steps = {{.id = "plan-1"}, {.id = "plan-2"}}}}},
                {.milestoneNumber = 2,
                    .dayStart = 8,
                    .dayEnd = 14,
                    .checkpoints = {{.id = "make",
                        .steps = {{.id = "make-1"}, {.id = "make-2"}}}}}},
            m_clock.now());
    }
    ChallengeRecord challenge(const QString& id, ChallengeStatus status) const
    {
        auto record = challenge(id);
        record.status = status;
        return record;
    }

    QString currentID() const
    {
        const auto& current = m_manager.activeChallenge();
        return current ? current->challengeID : QString();
    }
    static QStringList ids(const Published<std::vector<ChallengeProgressSnapshot>>& snapshots)
    {
        QStringList ids;
        for (const auto& snapshot : snapshots()) ids << snapshot.challengeID;
        return ids;
    }
    QStringList takePersisted()
    {
        QStringList ids;
        for (const auto& record : std::exchange(m_persisted, {})) ids << record.id;
        return ids;
    }

    ManualClock m_clock{QDateTime(QDate(2026, 3, 1), QTime(12, 0))};
    ChallengeMilestoneManager m_manager{m_clock};
    std::vector<ChallengeRecord> m_persisted;
    QString m_focusWhenPersisted;
};

TEST_F(ChallengeMilestoneManagerTest, ActivatesAndPersistsARecord)
{
    QStringList listedWhenPersisted;
    m_manager.onRecordPersisted = [&](const auto&) {
        listedWhenPersisted = ids(m_manager.allChallenges);
    };
    auto record = challenge("a");
    m_clock.advance(9 * 24h);
    m_manager.activate(record, "Keep going");
    EXPECT_EQ(listedWhenPersisted, QStringList("a"));

    record.currentDay = 10;
    EXPECT_EQ(m_manager.record("a"), record); // not aligned, its time of change as given
    EXPECT_EQ(m_manager.activeChallenge(), ChallengeProgressSnapshot::of(record, "Keep going"));
    EXPECT_TRUE(
        m_manager.activeChallengeContextText()->contains("- Last coaching note: Keep going"));
}

TEST_F(ChallengeMilestoneManagerTest, FocusesActiveChallengesOnly)
{
    m_manager.loadRecords({challenge("a"), challenge("paused", ChallengeStatus::Paused),
        challenge("done", ChallengeStatus::Completed)});
    for (const char* id : {"paused", "done", "unknown"}) EXPECT_FALSE(m_manager.setFocus(id));
    EXPECT_EQ(currentID(), "a");
    EXPECT_EQ(takePersisted(), QStringList());

    m_manager.activate(challenge("b"), "Note");
    takePersisted();
    m_clock.advance(8 * 24h);
    EXPECT_TRUE(m_manager.setFocus("a"));
    EXPECT_EQ(m_manager.activeChallenge()->phaseInsight, "Note"); // the note of the one before
    EXPECT_EQ(m_manager.activeChallenge()->activeCheckpointID, "make");
    EXPECT_EQ(m_manager.record("a")->updatedAt, m_clock.now());
    EXPECT_EQ(takePersisted(), QStringList("a"));
}

TEST_F(ChallengeMilestoneManagerTest, ListsTheCurrentChallengeFirstAndTheOthersByTitle)
{
    auto done = challenge("done", "apple");
    done.status = ChallengeStatus::Completed;
    m_manager.loadRecords({challenge("b", "Banana"), challenge("c", "cherry"), done});
    m_manager.activate(challenge("z", "Zebra"), std::nullopt);
    EXPECT_EQ(ids(m_manager.allChallenges), QStringList({"z", "done", "b", "c"}));
    EXPECT_EQ(ids(m_manager.availableChallenges), QStringList({"z", "b", "c"}));
}

TEST_F(ChallengeMilestoneManagerTest, TakesInTheServersList)
{
    const auto titled = [this](const char* id, const char* title, std::chrono::hours later) {
        auto record = challenge(id, title);
        record.updatedAt = record.updatedAt.addDuration(later);
        return record;
    };
    m_manager.loadRecords({titled("newer", "local", 2h), titled("same", "local", 1h),
        titled("older", "local", 1h), titled("alone", "local", 1h)});

    QStringList currents;
    const auto observation = m_manager.activeChallenge.observeChanges(
        [&](const auto& current) { currents << (current ? current->challengeID : "none"); });
    m_manager.loadRecords({titled("newer", "server", 1h), titled("same", "server", 1h),
        titled("older", "server", 3h)});
    EXPECT_EQ(currents, QStringList({"none", "older"})); // the last changed one
    EXPECT_EQ(m_manager.record("newer")->title, "local");
    EXPECT_EQ(m_manager.record("same")->title, "server");
    EXPECT_TRUE(m_manager.record("alone"));
    EXPECT_EQ(takePersisted(), QStringList());

    m_manager.loadRecords({});
    EXPECT_EQ(currentID(), "older");
}

TEST_F(ChallengeMilestoneManagerTest, AppliesServerRecords)
{
    m_manager.activate(challenge("a"), "Note");
    takePersisted();
    m_manager.applyServerRecord(challenge("b"), PhaseInsight::Keep);
    EXPECT_EQ(currentID(), "b");
    EXPECT_EQ(m_manager.activeChallenge()->phaseInsight, "Note");
    m_manager.applyServerRecord(challenge("b"), PhaseInsight::Drop);
    EXPECT_FALSE(m_manager.activeChallenge()->phaseInsight);

    m_manager.applyServerRecord(challenge("a", ChallengeStatus::Paused), PhaseInsight::Keep);
    EXPECT_EQ(currentID(), "b");
    m_manager.applyServerRecord(challenge("b", ChallengeStatus::Paused), PhaseInsight::Keep);
    EXPECT_EQ(currentID(), "");
    EXPECT_FALSE(m_manager.activeChallengeContextText());
    EXPECT_EQ(takePersisted(), QStringList());
}

TEST_F(ChallengeMilestoneManagerTest, ALateSyncReplyLeavesTheFocus)
{
    m_manager.activate(challenge("a"), std::nullopt);
    const auto sent = *m_manager.record("a");
    m_manager.activate(challenge("b"), "Note");
    takePersisted();

    auto reply = sent;
    reply.title = "From the server";
    m_manager.applySyncReply(reply);
    EXPECT_EQ(currentID(), "b");
    EXPECT_EQ(m_manager.record("a")->title, "From the server");
    EXPECT_EQ(m_manager.allChallenges()[1].title, "From the server");

    m_manager.applySyncReply(challenge("b", "Current"));
    EXPECT_EQ(m_manager.activeChallenge()->title, "Current");
    EXPECT_EQ(m_manager.activeChallenge()->phaseInsight, "Note");
    m_manager.applySyncReply(challenge("b", ChallengeStatus::Archived));
    EXPECT_EQ(currentID(), "");
    m_manager.applySyncReply(reply); // nothing else is current
    EXPECT_EQ(currentID(), "a");
    EXPECT_EQ(takePersisted(), QStringList());
}

TEST_F(ChallengeMilestoneManagerTest, MovesOnWithTheDay)
{
    m_manager.activate(challenge("a"), "Note");
    takePersisted();
    int changes = 0;
    const auto observation =
        m_manager.activeChallenge.observeChanges([&](const auto&) { ++changes; });
    m_clock.advance(11h);
    m_manager.refreshCurrentDay();
    EXPECT_EQ(changes, 0);
    m_clock.advance(2h);
    m_manager.refreshCurrentDay();
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(m_manager.activeChallenge()->currentDay, 2);
    EXPECT_EQ(m_manager.activeChallenge()->phaseInsight, "Note");
    EXPECT_EQ(takePersisted(), QStringList());

    // Also while another one, which is over, is at hand or none is
    m_manager.activate(challenge("b"), {});
    m_manager.archive("b");
    ASSERT_FALSE(m_manager.activeChallenge());
    m_clock.advance(24h);
    m_manager.refreshCurrentDay();
    const auto& all = m_manager.allChallenges();
    EXPECT_EQ(std::ranges::find(all, "a", &ChallengeProgressSnapshot::challengeID)->currentDay, 3);
}

TEST_F(ChallengeMilestoneManagerTest, PausesAndResumes)
{
    m_manager.activate(challenge("a"), std::nullopt);
    takePersisted();
    m_clock.advance(8 * 24h);
    m_manager.pause("a");
    EXPECT_EQ(m_focusWhenPersisted, "a"); // the server's copy goes first
    EXPECT_EQ(currentID(), "");
    EXPECT_EQ(ids(m_manager.availableChallenges), QStringList("a"));
    EXPECT_EQ(m_manager.record("a")->pausedAt, m_clock.now());
    EXPECT_EQ(m_manager.record("a")->activeCheckpointID, "make");

    const auto paused = *m_manager.record("a");
    m_clock.advance(5 * 24h);
    m_manager.pause("a"); // sent again, unchanged
    EXPECT_EQ(m_manager.record("a"), paused);
    EXPECT_EQ(takePersisted(), QStringList({"a", "a"}));

    m_manager.resume("a");
    EXPECT_EQ(currentID(), "a");
    EXPECT_EQ(m_manager.activeChallenge()->currentDay, 9);
    EXPECT_EQ(m_manager.record("a")->totalPausedDuration, 5 * 86400);
    EXPECT_EQ(takePersisted(), QStringList({"a", "a"}));
}

TEST_F(ChallengeMilestoneManagerTest, ArchivesAndRestores)
{
    m_manager.activate(challenge("a"), std::nullopt);
    m_clock.advance(2 * 24h);
    m_manager.archive("a");
    EXPECT_EQ(currentID(), "");
    EXPECT_EQ(ids(m_manager.availableChallenges), QStringList());
    takePersisted();
    m_manager.resume("a"); // only sent again
    EXPECT_EQ(currentID(), "");
    EXPECT_EQ(takePersisted(), QStringList("a"));

    m_clock.advance(4 * 24h);
    m_manager.restore("a");
    EXPECT_EQ(m_manager.record("a")->status, ChallengeStatus::Paused);
    EXPECT_EQ(takePersisted(), QStringList("a"));
    m_manager.restore("a"); // not archived any more
    m_manager.restore("unknown");
    EXPECT_EQ(takePersisted(), QStringList());
    m_clock.advance(24h);
    m_manager.resume("a");
    EXPECT_EQ(m_manager.activeChallenge()->currentDay, 3);
}

TEST_F(ChallengeMilestoneManagerTest, RestoresAnAbandonedChallengeAtItsLastChange)
{
    m_manager.loadRecords({challenge("a", ChallengeStatus::Abandoned)});
    const QDateTime lastChange = m_clock.now();
    m_clock.advance(24h);
    m_manager.restore("a");
    EXPECT_EQ(m_manager.record("a")->pausedAt, lastChange);
    EXPECT_EQ(m_manager.record("a")->updatedAt, m_clock.now());
}

TEST_F(ChallengeMilestoneManagerTest, StartsAFreshChallenge)
{
    auto given = challenge("a", QString("  ") + QString(130, 'x'));
    given.totalDays = 400;
    given.currentDay = 5;
    given.milestones[0].dayEnd = 900;
    given.completedStepIDs = {"plan-1"};
    given.status = ChallengeStatus::Completed;
    m_manager.startChallenge(given);

    auto expected = challenge("a", QString(120, 'x'));
    expected.totalDays = 365;
    expected.milestones[0].dayEnd = 365;
    for (auto& milestone : expected.milestones) milestone.checkpoints[0].estimatedMinutes = 15;
    EXPECT_EQ(m_manager.record("a"), expected);
    EXPECT_EQ(currentID(), "a");
    EXPECT_EQ(takePersisted(), QStringList("a"));
}

TEST_F(ChallengeMilestoneManagerTest, StartingAgainKeepsTheProgressOfActiveAndPausedChallenges)
{
    for (const auto& [status, keepsProgress] :
        std::vector<std::pair<ChallengeStatus, bool>>{{ChallengeStatus::Active, true},
            {ChallengeStatus::Paused, true}, {ChallengeStatus::Archived, false},
            {ChallengeStatus::Completed, false}, {ChallengeStatus::Abandoned, false}}) {
        ChallengeMilestoneManager manager(m_clock);
        auto known = challenge("a", status);
        known.completedStepIDs = {"plan-1"};
        manager.loadRecords({known});
        manager.startChallenge(challenge("a"));
        ASSERT_TRUE(manager.activeChallenge());
        EXPECT_EQ(manager.activeChallenge()->status, ChallengeStatus::Active);
        EXPECT_EQ(manager.activeChallenge()->completedStepCount(), keepsProgress ? 1 : 0)
            << nameOf(status).toStdString();
    }
}

TEST_F(ChallengeMilestoneManagerTest, NotesProgress)
{
    m_manager.updateProgress({.challengeID = "a", .currentDay = 3}); // nothing is current
    EXPECT_EQ(takePersisted(), QStringList());

    m_manager.activate(challenge("a"), "Old note");
    takePersisted();
    m_clock.advance(1h);
    m_manager.updateProgress({.challengeID = "other",
        .currentDay = 9,
        .phaseInsight = " \n",
        .completedStepIDs = {"plan-1"}});
    const auto record = *m_manager.record("a");
    EXPECT_EQ(record.completedStepIDs, std::set<QString>{"plan-1"});
    EXPECT_EQ(record.updatedAt, m_clock.now());
    EXPECT_EQ(record.currentDay, 1); // by the calendar,
    EXPECT_EQ(record.activeMilestoneNumber, 2); // though the reported day chose the milestone
    EXPECT_FALSE(m_manager.activeChallenge()->phaseInsight);
    EXPECT_EQ(takePersisted(), QStringList("a"));
}

TEST_F(ChallengeMilestoneManagerTest, ForgetsEverything)
{
    m_manager.activate(challenge("a"), std::nullopt);
    m_manager.clearCurrentChallenge(Lists::Refresh);
    EXPECT_EQ(currentID(), "");
    EXPECT_EQ(ids(m_manager.allChallenges), QStringList());
    EXPECT_FALSE(m_manager.record("a"));
}

TEST_F(ChallengeMilestoneManagerTest, WorksOnAFolder)
{
    const QTemporaryDir directory;
    const ChallengeRecordStore store(directory.path());
    ChallengeMilestoneManager(m_clock, store).activate(challenge("a"), "Note");
    m_clock.advance(7 * 24h);

    ChallengeMilestoneManager manager(m_clock, store);
    EXPECT_EQ(manager.activeChallenge()->activeMilestoneNumber, 2);
    manager.clearCurrentChallenge(Lists::Empty);
    EXPECT_TRUE(manager.allChallenges().empty());
    manager.clearCurrentChallenge(Lists::Refresh);
    EXPECT_EQ(ids(manager.allChallenges), QStringList("a"));
    EXPECT_TRUE(manager.setFocus("a"));
    EXPECT_EQ(store.loadActiveChallengeID(), "a");
    manager.pause("a");
    EXPECT_FALSE(store.loadActiveChallengeID());
    EXPECT_EQ(store.loadRecord("a")->status, ChallengeStatus::Paused);
}

}
