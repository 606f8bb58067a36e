#include "base/Clock.h"
#include "base/Published.h"
#include "base/SerialQueue.h"

#include <QEventLoop>
#include <QPointer>
#include <QScopeGuard>

#include <future>
#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

const QDateTime morning = QDateTime::fromString("2026-03-01T09:00:00Z", Qt::ISODate);

struct Heartbeat {
    explicit Heartbeat(Clock& clock)
    {
        slot.start([this, &clock](std::stop_token stop) -> Task<> {
            for (;;) {
                co_await clock.sleep(30s, stop);
                ++beats;
            }
        });
    }
    int beats = 0;
    TaskSlot slot;
};

TEST(TaskSlot, StopsItsJobWhenTheOwnerGoes)
{
    ManualClock clock(morning);
    auto heart = std::make_unique<Heartbeat>(clock);
    clock.advance(95s);
    EXPECT_EQ(heart->beats, 3);
    heart.reset();
    clock.advance(95s); // the sanitizer sees a job that runs on
}

TEST(TaskSlot, JobCancelledBeforeItStartedNeverRuns)
{
    ManualClock clock(morning);
    TaskSlot slot;
    int runs = 0;
    const auto job = [&runs](std::stop_token) -> Task<> {
        ++runs;
        co_return;
    };
    slot.start(job);
    slot.start(job);
    clock.advance(1ms);
    EXPECT_EQ(runs, 1);
    EXPECT_FALSE(slot.isRunning());
}

TEST(TaskSlot, StoppedJobCleansUpAtOnceAndReportsNoFailure)
{
    ManualClock clock(morning);
    QStringList log;
    TaskSlot slot;
    slot.start([&](std::stop_token stop) -> Task<> {
        const auto cleanUp = qScopeGuard([&log] { log << "cleaned up"; });
        try {
            co_await clock.sleep(1s, stop);
        } catch (const std::exception&) {
            log << "failure shown";
        }
    });
    clock.advance(1ms);
    slot.cancel();
    EXPECT_EQ(log, QStringList{"cleaned up"});
}

TEST(TaskSlot, JobMayDestroyItsOwner)
{
    ManualClock clock(morning);
    auto slot = std::make_unique<TaskSlot>();
    bool ranOn = false;
    slot->start([&](std::stop_token stop) -> Task<> {
        slot.reset();
        co_await clock.sleep(1s, stop);
        ranOn = true;
    });
    clock.advance(5s);
    EXPECT_FALSE(ranOn);
}

TEST(TaskSlot, JobThatStopsItselfEndsAtItsNextWait)
{
    ManualClock clock(morning);
    TaskSlot slot;
    QStringList log;
    slot.start([&](std::stop_token stop) -> Task<> {
        const auto cleanUp = qScopeGuard([&log] { log << "cleaned up"; });
        slot.cancel();
        log << "ran on";
        co_await Promise<int>().result(stop); // which nobody will ever settle
    });
    clock.advance(1ms);
    EXPECT_EQ(log, QStringList({"ran on", "cleaned up"}));
}

TEST(Task, ReturnedMemberStaysWhole)
{
    struct Account {
        QString token = "secret";
        Task<QString> validToken() { co_return token; }
    } account;
    ManualClock clock(morning);
    QString seen;
    TaskSlot slot;
    slot.start([&](std::stop_token) -> Task<> { seen = co_await account.validToken(); });
    clock.advance(1ms);
    EXPECT_EQ(seen, "secret");
    EXPECT_EQ(account.token, "secret");
}

TEST(TaskQueue, RunsJobsInOrderAndPastAFailure)
{
    ManualClock clock(morning);
    QStringList log;
    TaskQueue queue;
    for (const auto& [name, time] : {std::pair("slow", 9s), std::pair("quick", 1s)})
        queue.add([&, name = QString(name), time = time](std::stop_token stop) -> Task<> {
            co_await clock.sleep(time, stop);
            log << name;
            throw std::runtime_error("refused");
        });
    clock.advance(10s);
    EXPECT_EQ(log, QStringList({"slow", "quick"}));
}

TEST(SerialQueue, FinishesItsWorkWithinALimit)
{
    QString ran;
    std::promise<void> release;
    SerialQueue queue;
    queue.add([&] { release.get_future().wait(); });
    queue.add([&] { ran += 'a'; });
    queue.add([&] { ran += 'b'; }, 1h);
    EXPECT_FALSE(queue.finish(1ms));
    release.set_value();
    EXPECT_TRUE(queue.finish(1min));
    EXPECT_EQ(ran, "a") << "the other isn't due";
}

TEST(SystemClock, SleepsAndIsCancelled)
{
    SystemClock clock;
    QEventLoop loop;
    TaskSlot shortSleep;
    TaskSlot longSleep;
    longSleep.start([&](std::stop_token stop) { return clock.sleep(1h, stop); });
    shortSleep.start([&](std::stop_token stop) -> Task<> {
        co_await clock.sleep(2ms, stop);
        co_await clock.sleep(-2ms, stop); // a time already past
        longSleep.cancel();
        loop.quit();
    });
    loop.exec();
    EXPECT_FALSE(longSleep.isRunning());
}

TEST(ManualClock, NeverGoesBack)
{
    ManualClock clock(morning);
    QDateTime woke;
    TaskSlot slot;
    slot.start([&](std::stop_token stop) -> Task<> {
        co_await clock.sleep(-1h, stop);
        woke = clock.now();
    });
    clock.advance(1s);
    EXPECT_EQ(woke, morning);
}

TEST(Deadline, TellsItsEndFromAStop)
{
    ManualClock clock(morning);
    const Promise<int> answer;
    QStringList log;
    const auto ask = [&](std::stop_token stop) -> Task<> {
        Deadline deadline(clock, 12s, stop);
        try {
            co_await answer.result(deadline.token());
        } catch (const Cancelled&) {
            log << (deadline.hasPassed() ? "too late" : "stopped");
        }
    };
    TaskSlot patient;
    patient.start(ask);
    clock.advance(12s);
    TaskSlot stopped;
    stopped.start(ask);
    clock.advance(1s);
    stopped.cancel();
    EXPECT_EQ(log, QStringList({"too late", "stopped"}));
}

TEST(Promise, ValueThatArrivesJustBeforeTheStopIsDropped)
{
    ManualClock clock(morning);
    TaskSlot slot;
    const Promise<int> promise;
    bool wokeWithValue = false;
    slot.start([&](std::stop_token stop) -> Task<> {
        co_await promise.result(stop);
        wokeWithValue = true;
    });
    clock.advance(1ms);
    promise.resolve(1);
    slot.cancel();
    clock.advance(1ms);
    EXPECT_FALSE(wokeWithValue);
}

TEST(Promise, ReachesEveryWaiterButTheStoppedOne)
{
    ManualClock clock(morning);
    const Promise<QString> token;
    std::array<TaskSlot, 3> waiting;
    QStringList seen;
    for (TaskSlot& slot : waiting)
        slot.start([&](std::stop_token stop) -> Task<> { seen << co_await token.result(stop); });
    clock.advance(1ms);
    waiting[1].cancel();
    token.resolve("token");
    clock.advance(1ms);
    EXPECT_EQ(seen, QStringList({"token", "token"}));
}

TEST(Later, SkipsWorkWhoseOwnerHasGoneAndKeepsACallerAlive)
{
    ManualClock clock(morning);
    auto owner = std::make_unique<QObject>();
    bool ran = false;
    later(owner.get(), [&ran] { ran = true; });
    const QPointer<QObject> watched = owner.get();
    retire(std::move(owner));
    EXPECT_TRUE(watched);
    clock.advance(1ms);
    EXPECT_FALSE(watched);
    EXPECT_TRUE(ran);

    later(std::make_unique<QObject>().get(), [] { ADD_FAILURE(); });
    clock.advance(1ms);
}

TEST(Published, TellsOfEveryChangeUntilTheObservationEnds)
{
    Published<int> level(1);
    std::vector<int> seen;
    auto observation = level.observe([&](int value) { seen.push_back(value); });
    level.set(2);
    level.set(2);
    observation.reset();
    level.set(3);
    EXPECT_EQ(seen, (std::vector{1, 2, 2}));
}

TEST(Published, ObserverMaySetItAgainAndDestroyIt)
{
    auto names = std::make_unique<Published<QStringList>>();
    QStringList seen;
    const auto observation = names->observeChanges([&](const QStringList& value) {
        if (value.isEmpty()) return names.reset();
        for (const QString& name : value) {
            if (names) names->set({});
            seen << name;
        }
    });
    names->set({"Ada", "Grace"});
    EXPECT_EQ(seen, QStringList({"Ada", "Grace"}));
}

TEST(Published, EditsInPlaceOnlyWhatNobodyReads)
{
    Published<QStringList> names(QStringList("Ada"));
    const auto append = [&names](const char* name) {
        names.changeInPlace([name](QStringList& value) { value << name; });
    };
    QStringList seen;
    const auto observation = names.observeChanges([&](const QStringList& value) {
        if (value.size() == 2) append("Joan");
        seen << value.join(' ');
    });
    append("Grace");
    EXPECT_EQ(seen, QStringList({"Ada Grace Joan", "Ada Grace"}));
}

template <typename Value>
concept AnyoneMaySet = requires(Value& value) { value.set(1); };
static_assert(AnyoneMaySet<Published<int>>);
static_assert(!AnyoneMaySet<PublishedBy<Clock, int>>);

TEST(Published, ValuesThatChangeTogetherAreSeenTogether)
{
    Published<QString> name("Ada");
    Published<bool> isSignedIn(true);
    QString seen;
    const auto observation =
        name.observeChanges([&](const QString&) { seen = isSignedIn() ? "in" : "out"; });
    name.setSilently("");
    isSignedIn.setSilently(false);
    EXPECT_EQ(seen, "");
    name.announce();
    EXPECT_EQ(seen, "out");
}

TEST(Published, LaterObserversSeeAllChangesInOneOrder)
{
    ManualClock clock(morning);
    Published<QString> status("connected");
    Published<QString> summary("none");
    QStringList log;
    std::vector<Observation> observations;
    for (const auto* source : {&summary, &status})
        observations.push_back(
            source->observeLater([&log](const QString& value) { log << value; }));
    status.set("stopping");
    summary.set("made");
    EXPECT_TRUE(log.isEmpty());
    clock.advance(1ms);
    EXPECT_EQ(log, QStringList({"none", "connected", "stopping", "made"}));
    status.set("idle");
    observations.clear();
    clock.advance(1ms);
    EXPECT_EQ(log.size(), 4);
}

}
