#include "companion/StorageQueue.h"

#include "backend/GeminiLiveServerStorageClient.h"
#include "base/HttpClient.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

const auto refused = GeminiLiveServerStorageError("refused", {.statusCode = 500});
const auto noAnswer = HttpFailure("offline", HttpFailure::NetworkUnavailable);

class StorageQueueTest : public testing::Test {
protected:
    StorageQueue::Job job(const QString& name)
    {
        return {"Failed to test", [this, name](std::stop_token stop) -> Task<> {
                    sent += name;
                    if (holdsReplies) co_await reply.result(stop);
                    if (failure) std::rethrow_exception(failure);
                }};
    }
    template <typename Error>
    void failWith(const Error& error)
    {
        failure = std::make_exception_ptr(error);
    }

    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(9, 0), Qt::UTC)};
    QStringList sent;
    std::exception_ptr failure;
    bool holdsReplies = false;
    Promise<bool> reply;
    StorageQueue queue{clock};
};

}

TEST_F(StorageQueueTest, WhatGetsNoAnswerKeepsItsPlace)
{
    failWith(noAnswer);
    queue.add(job("start"));
    queue.add(job("end"));
    clock.advance(0s);
    EXPECT_EQ(sent, QStringList({"start"}));
    clock.advance(60s);
    EXPECT_EQ(sent.size(), 13);
    clock.advance(59s);
    EXPECT_EQ(sent.size(), 13);
    clock.advance(1s);
    EXPECT_EQ(sent.size(), 14);

    sent.clear();
    failure = nullptr;
    clock.advance(60s);
    EXPECT_EQ(sent, QStringList({"start", "end"}));
}

TEST_F(StorageQueueTest, ARefusalIsFinal)
{
    failWith(refused);
    queue.add(job("bad"));
    clock.advance(0s);
    failure = nullptr;
    queue.add(job("good"));
    clock.advance(600s);
    EXPECT_EQ(sent, QStringList({"bad", "good"}));
}

TEST_F(StorageQueueTest, ANewerJobTakesThePlaceOfOneThatWaits)
{
    holdsReplies = true;
    for (const char* version : {"1", "2", "3"}) {
        auto next = job(version);
        next.key = "plan";
        queue.add(next);
        clock.advance(0s);
    }
    reply.resolve(true);
    clock.advance(0s);
    EXPECT_EQ(sent, QStringList({"1", "3"}));
}

TEST_F(StorageQueueTest, OneRefusedChallengeDoesNotHoldUpTheOthers)
{
    StorageQueue challenges(clock, StorageQueue::Refused::Repeat);
    const auto add = [&](const QString& id, int age) {
        auto next = job(id);
        next.key = id;
        next.date = clock.now().addSecs(-age);
        challenges.add(next);
    };
    failWith(refused);
    add("refused", 60);
    clock.advance(0s);
    add("newer", 10);
    add("older", 20);
    clock.advance(4s);
    EXPECT_EQ(sent, QStringList({"refused"}));
    failure = nullptr;
    clock.advance(1s);
    EXPECT_EQ(sent, QStringList({"refused", "older", "newer", "refused"}));
}

TEST_F(StorageQueueTest, AListIsAskedForBehindTheWrites)
{
    holdsReplies = true;
    const Promise<bool> listReply;
    int lists = 0;
    QString applied;
    TaskSlot loader;
    queue.add(job("write"));
    loader.start([&](std::stop_token stop) -> Task<> {
        const auto ask = [&](std::stop_token stop) -> Task<int> {
            sent += "list";
            co_await listReply.result(stop);
            co_return ++lists;
        };
        applied = QString::number(co_await queue.load<int>(ask, stop));
    });
    clock.advance(0s);
    EXPECT_EQ(sent, QStringList({"write"}));
    reply.resolve(true);
    clock.advance(0s);
    queue.add(job("later write"));
    listReply.resolve(true);
    clock.advance(0s);
    EXPECT_EQ(sent, QStringList({"write", "list", "later write", "list"}));
    EXPECT_EQ(applied, "2");
}

TEST_F(StorageQueueTest, ALoadFailsAtOnceDuringAnOutage)
{
    failWith(noAnswer);
    queue.add(job("write"));
    clock.advance(0s);
    const auto ask = [](std::stop_token) -> Task<int> { co_return 1; };
    EXPECT_THROW(
        runTask([&](std::stop_token stop) { return queue.load<int>(ask, stop); }), HttpFailure);
}
