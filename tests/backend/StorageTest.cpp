#include "BackendFixture.h"

#include "backend/GeminiLiveServerStorageClient.h"

namespace {

const QDateTime morning(QDate(2026, 1, 2), QTime(3, 4, 5, 678), Qt::UTC);

class StorageTest : public BackendTest {
protected:
    const GeminiLiveServerStorageClient storage{backend};
};

TEST_F(StorageTest, SendsWholeRecordsAndReadsWholeReplies)
{
    answer(R"({"projects":[],"sessions":[],"plan_items":[],"live_runs":[],"more":1})");
    const auto list = [this](std::stop_token stop) {
        return storage.post(StorageRoutes::projectsList, {}, "", stop);
    };
    EXPECT_EQ(runTask(list), ProjectBundleResponse());
    EXPECT_EQ(asked.path, "/functions/v1/quillfern-api/projects/list");
    EXPECT_EQ(asked.body, "{}");
    EXPECT_EQ(asked.header("Authorization").trimmed(), "Bearer");
    answer(R"({"projects":[],"sessions":[],"plan_items":[]})");
    EXPECT_EQ(failureOf(list), unreadable);

    const QUuid id("0a0b0c0d-0000-0000-0000-000000000001");
    const ProjectCreateRequest request{
        .project = {.id = id, .title = "Blog", .createdAt = morning, .updatedAt = morning},
        .session = {
            .id = id, .lastActivityAt = morning, .createdAt = morning, .updatedAt = morning}};
    answer(R"({"project":{},"session":{},"plan_items":[],"messages":[]})");
    EXPECT_EQ(failureOf([&](std::stop_token stop) {
        return storage.post(StorageRoutes::projectsCreate, request, "token", stop);
    }),
        "done")
        << "only the plan is read of this reply";
    const Json sent = asked.json();
    EXPECT_EQ(sent["project"]["id"], "0A0B0C0D-0000-0000-0000-000000000001");
    EXPECT_EQ(sent["project"]["created_at"], "2026-01-02T03:04:05Z");
    EXPECT_EQ(sent["plan_items"].dump() + sent["messages"].dump(), "[][]");
}

TEST_F(StorageTest, DatesComeWithOrWithoutAFraction)
{
    struct Case {
        QByteArray date;
        bool isDate;
    };
    for (const Case& c : {Case{"2026-01-02T03:04:05.678Z", true}, {"2026-01-02T03:04:05Z", true},
             {"2026-01-02 03:04:05", false}, {"2026-01-02", false}}) {
        answer(R"({"entries":[{"workflowID":"local-setup","completedMilestoneIDs":[],"updatedAt":")"
            + c.date + R"("}]})");
        EXPECT_EQ(failureOf([this](std::stop_token stop) {
            return storage.post(StorageRoutes::workflowMemoryList, {}, "token", stop);
        }),
            c.isDate ? "done" : unreadable)
            << c.date.data();
    }
}

TEST_F(StorageTest, AsksOlderServersForTheirOneChallenge)
{
    const auto load = [this](std::stop_token stop) {
        return storage.loadServerChallengeRecords("token", stop);
    };
    answer(R"({"record":null})");
    server.addRule({.path = "challenge/list", .status = 404});
    EXPECT_TRUE(runTask(load).empty());
    EXPECT_EQ(asked.path, "/functions/v1/quillfern-api/challenge/load");

    answer(R"({"record":{"id":"c","title":"C","total_days":7}})");
    server.addRule({.path = "challenge/list", .status = 404});
    EXPECT_EQ(runTask(load).size(), 1);

    questions = 0;
    server.addRule({.path = "challenge/list", .status = 500});
    EXPECT_EQ(failureOf(load), "Server storage request failed (500).");
    EXPECT_EQ(questions, 0);
}

TEST_F(StorageTest, TellsAnAddressThatIsNone)
{
    for (const char* const base : {"", "not an address", "/functions"}) {
        const GeminiLiveServerStorageClient lost({QUrl(base), http, context});
        EXPECT_EQ(failureOf([&](std::stop_token stop) {
            return lost.post(StorageRoutes::userDataClear, {}, "token", stop);
        }),
            "Could not build server storage URL.");
    }
}

}
