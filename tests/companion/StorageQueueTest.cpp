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
