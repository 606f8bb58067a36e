#include "companion/StorageQueue.h"

#include "backend/GeminiLiveServerStorageClient.h"
#include "companion/RecordRules.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;
using namespace StorageRoutes;

namespace {

const auto refused = GeminiLiveServerStorageError("refused", {.statusCode = 400});
const auto inTrouble = GeminiLiveServerStorageError("in trouble", {.statusCode = 500});
const auto noAnswer = HttpFailure("offline", HttpFailure::NetworkUnavailable);

class StorageQueueTest : public testing::Test {
protected:
    UnsentRecord record(const char* route, const QString& name, const QString& key = {})
    {
        return {.route = route,
            .body = name.toUtf8(),
            .key = key,
            .date = clock.now(),
            .kind = recordRoute(route)->kind};
    }
    void add(const char* route, const QString& name, const QString& key = {})
    {
        queue.add(record(route, name, key));
        clock.advance(0s);
    }
    Task<> send(UnsentRecord record, std::stop_token stop)
    {
        sent += QString::fromUtf8(record.body);
        if (holdsReplies) co_await reply.result(stop);
        const auto failure = failures.find(record.body);
        if (failure != failures.end()) std::rethrow_exception(failure->second);
    }
    template <typename Error>
    void failWith(const Error& error, const char* name)
    {
        failures[name] = std::make_exception_ptr(error);
    }

    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC)};
    QStringList sent;
    std::map<QByteArray, std::exception_ptr> failures;
    bool holdsReplies = false;
    Promise<bool> reply;
    UnsentRecords disk{clock, ""};
    StorageQueue queue{clock, disk, [this](UnsentRecord record, std::stop_token stop) {
                           return send(std::move(record), stop);
                       }};
};

}

TEST_F(StorageQueueTest, WhatGetsNoAnswerKeepsItsPlace)
{
    queue.start({});
    failWith(noAnswer, "start");
    add(projectLiveRunsStart.path, "start");
    add(projectLiveRunsEnd.path, "end");
    add(sessionHistorySync.path, "talk");
    EXPECT_EQ(sent, QStringList({"start", "talk"}));
    clock.advance(60s);
    EXPECT_EQ(sent.size(), 14);
    clock.advance(59s);
    EXPECT_EQ(sent.size(), 14);
    clock.advance(1s);
    EXPECT_EQ(sent.size(), 15);

    sent.clear();
    failures.clear();
    clock.advance(60s);
    EXPECT_EQ(sent, QStringList({"start", "end"}));
    EXPECT_TRUE(queue.records().empty());
}

TEST_F(StorageQueueTest, WhatTheServiceCannotStoreLetsOthersPass)
{
    queue.start({});
    failWith(refused, "bad");
    failWith(inTrouble, "project");
    add(projectsUpdate.path, "bad", "0");
    add(projectsCreate.path, "project", "1");
    add(projectMessagesAppend.path, "message", "1"); // needs the project
    add(projectsCreate.path, "other project", "2");
    EXPECT_EQ(sent, QStringList({"bad", "project", "other project"}));
    sent.clear();
    failures.clear();
    clock.advance(5s);
    EXPECT_EQ(sent, QStringList({"project", "message"}));
}

TEST_F(StorageQueueTest, ANewerRecordTakesThePlaceOfThoseThatItReplaces)
{
    queue.start({});
    holdsReplies = true;
    for (const char* version : {"1", "2", "3"}) add(userProfileSync.path, version);
    add(challengeSync.path, "challenge a", "a");
    add(challengeSync.path, "challenge b", "b");
    add(challengeSync.path, "challenge b2", "b");
    add(sessionHistorySync.path, "talk a", "a");
    add(sessionHistorySync.path, "talk b", "b");
    add(sessionHistorySync.path, "talk c", "c");
    add(sessionHistoryDelete.path, "delete b", "b");
    holdsReplies = false;
    reply.resolve(true);
    clock.advance(0s);
    sent.sort();
    EXPECT_EQ(sent,
        QStringList({"1", "3", "challenge a", "challenge b2", "delete b", "talk a", "talk c"}));
}

// It stands between what was done before it and what was done later, even in another run.
TEST_F(StorageQueueTest, TheDeletionOfEverythingGoesAlone)
{
    holdsReplies = true;
    add(projectsCreate.path, "new project", "1");
    auto earlier = std::vector{
        record(userDataClear.path, "clear"), record(sessionHistorySync.path, "talk", "a")};
    for (auto& each : earlier) each.isLate = true;
    EXPECT_TRUE(sent.isEmpty());
    queue.start(earlier);
    clock.advance(0s);
    EXPECT_EQ(sent, QStringList({"clear"}));
    std::exchange(reply, {}).resolve(true);
    clock.advance(0s);
    EXPECT_EQ(sent, QStringList({"clear", "new project", "talk"}));

    add(userDataClear.path, "clear again");
    EXPECT_EQ(queue.records().size(), 1);
    EXPECT_EQ(sent.size(), 3);
    std::exchange(reply, {}).resolve(true);
    clock.advance(0s);
    EXPECT_EQ(sent.last(), "clear again");
}

TEST_F(StorageQueueTest, WhoeverLoadsWaitsForWhatIsSent)
{
    const auto state = [this] {
        TaskSlot waiter;
        QString state = "waits";
        waiter.start([&](std::stop_token stop) -> Task<> {
            try {
                co_await queue.whenSent(StorageKind::SessionHistory).result(stop);
                state = "sent";
            } catch (const std::exception& failure) {
                state = failure.what();
            }
        });
        clock.advance(0s);
        return state;
    };
    EXPECT_EQ(state(), "waits");
    queue.start({});
    EXPECT_EQ(state(), "sent");
    holdsReplies = true;
    add(projectsCreate.path, "project", "1");
    EXPECT_EQ(state(), "sent");
    failWith(noAnswer, "talk");
    add(sessionHistorySync.path, "talk", "a");
    EXPECT_EQ(state(), "waits");
    holdsReplies = false;
    reply.resolve(true);
    clock.advance(0s);
    EXPECT_EQ(state(), "offline");
}
