#include "ServiceFixture.h"

#include "backend/GeminiLiveServerStorageClient.h"

namespace {

const QDateTime morning(QDate(2026, 1, 2), QTime(3, 4, 5), Qt::UTC);

class ServiceStorageTest : public SignedInTest {
protected:
    template <typename Request, typename Response>
    Response post(StorageRoute<Request, Response> route, std::type_identity_t<Request> body = {},
        std::optional<QString> by = {})
    {
        return runTask([&](std::stop_token stop) {
            return storage.post(route, body, by.value_or(token), stop);
        });
    }
    // For replies that the program doesn't read.
    HttpReply ask(const char* path, const Json& body)
    {
        const HttpRequest request = backend.request(path, token, body);
        return runTask([&](std::stop_token stop) { return http.send(request, stop); });
    }

    const GeminiLiveServerStorageClient storage{backend};
    const QuillfernProject project{.id = QUuid::createUuid(),
        .title = "Blog",
        .context = {{"from", "talk"}},
        .createdAt = morning,
        .updatedAt = morning};
    const QuillfernProjectSession session{.id = QUuid::createUuid(),
        .projectID = project.id,
        .lastActivityAt = morning,
        .createdAt = morning,
        .updatedAt = morning};
};

TEST_F(ServiceStorageTest, KeepsAProjectWithAllThatBelongsToIt)
{
    const auto item = [this](const QString& title) {
        return QuillfernProjectPlanItem{.id = QUuid::createUuid(),
            .projectID = project.id,
            .title = title,
            .createdAt = morning,
            .updatedAt = morning};
    };
    const auto plan = std::vector{item("Write"), item("Publish")};
    const QuillfernProjectMessage message{.id = QUuid::createUuid(),
        .projectID = project.id,
        .sessionID = session.id,
        .text = "Hello",
        .createdAt = morning,
        .updatedAt = morning};
    QuillfernProjectLiveRun run{.id = QUuid::createUuid(),
        .projectID = project.id,
        .sessionID = session.id,
        .startedAt = morning,
        .createdAt = morning,
        .updatedAt = morning};

    post(StorageRoutes::projectsCreate, {project, session, plan, {}});
    post(StorageRoutes::projectMessagesAppend, {project.id, session.id, {message}});
    post(StorageRoutes::projectLiveRunsStart, {run});
    run.endedAt = morning.addSecs(60);
    post(StorageRoutes::projectLiveRunsEnd, {run});
    // The program sends a project again before most changes, without its messages.
    const HttpReply again =
        ask("projects/create", toJson(ProjectCreateRequest{project, session, plan, {}}));
    EXPECT_EQ(parseJson(again.body)["messages"], Json::array());
    EXPECT_EQ(
        post(StorageRoutes::projectMessagesList, {session.id}).messages, std::vector{message});
    post(StorageRoutes::projectPlanUpdate, {project.id, {plan[1]}});

    EXPECT_EQ(post(StorageRoutes::projectsList),
        (ProjectBundleResponse{{project}, {session}, {plan[1]}, {run}}));
    EXPECT_EQ(
        post(StorageRoutes::projectSessionsList, {project.id}).sessions, std::vector{session});

    const Json id = {{"id", toJson(project.id)}};
    EXPECT_EQ(ask("projects/delete", id).body, R"({"deleted":true})");
    EXPECT_EQ(ask("projects/delete", id).body, R"({"deleted":false})");
    post(StorageRoutes::projectsCreate, {project, session, {}, {}});
    EXPECT_EQ(post(StorageRoutes::projectsList), (ProjectBundleResponse{{project}, {session}}));
    EXPECT_TRUE(post(StorageRoutes::projectMessagesList, {session.id}).messages.empty());
}

TEST_F(ServiceStorageTest, MergesHistoriesNewestFirst)
{
    const auto entry = [](int minute, const QString& reason) {
        return GeminiLiveSessionHistoryEntry{.id = QUuid::createUuid(),
            .startedAt = morning,
            .endedAt = morning.addSecs(60 * minute),
            .endReason = reason};
    };
    const auto late = entry(9, "late");
    auto early = entry(1, "early");
    post(StorageRoutes::sessionHistorySync, {{late, early}});
    early.endReason = "early, corrected";
    const auto latest = entry(20, "latest");
    EXPECT_EQ(post(StorageRoutes::sessionHistorySync, {{early, latest}}).entries,
        (std::vector{latest, late, early}));
    post(StorageRoutes::sessionHistoryDelete, {late.id});
    EXPECT_EQ(post(StorageRoutes::sessionHistoryList).entries, (std::vector{latest, early}));
    post(StorageRoutes::sessionHistoryClear);
    EXPECT_TRUE(post(StorageRoutes::sessionHistoryList).entries.empty());

    using Workflow = GeminiLiveSessionWorkflowID;
    post(StorageRoutes::workflowMemorySync,
        {{{.workflowID = Workflow::LocalSetup, .updatedAt = morning}}});
    const GeminiLiveWorkflowMemoryEntry newer{
        Workflow::LocalSetup, {"claude-code-installed"}, {}, morning};
    EXPECT_EQ(post(StorageRoutes::workflowMemorySync, {{newer}}).entries, std::vector{newer});
}

TEST_F(ServiceStorageTest, KeepsOneContextAndProfileAndTheChallenges)
{
    EXPECT_EQ(post(StorageRoutes::workingContextLoad).context, std::nullopt);
    const QuillfernWorkingContextSnapshot context{.summaryText = "A blog", .updatedAt = morning};
    post(StorageRoutes::workingContextSync, {{.summaryText = "Older", .updatedAt = morning}});
    post(StorageRoutes::workingContextSync, {context});
    EXPECT_EQ(post(StorageRoutes::workingContextLoad).context, context);

    const ChallengeRecord challenge = ChallengeRecord::starting("saas", "Launch", 30, {}, morning);
    post(StorageRoutes::challengeSync, {challenge});
    EXPECT_EQ(post(StorageRoutes::challengeList).records, std::vector{challenge});
    EXPECT_EQ(post(StorageRoutes::challengeLoad).record, challenge);
    EXPECT_EQ(ask("challenge/clear", {{"id", "saas"}}).body, R"({"record":null})");
    EXPECT_EQ(post(StorageRoutes::challengeLoad).record, std::nullopt);
}

TEST_F(ServiceStorageTest, BelongsToItsAccount)
{
    post(StorageRoutes::projectsCreate, {project, session, {}, {}});
    const QString other = signIn("bob@example.org");
    EXPECT_TRUE(post(StorageRoutes::projectsList, {}, other).projects.empty());
    post(StorageRoutes::userDataClear, {}, other);
    EXPECT_EQ(post(StorageRoutes::projectsList).projects.size(), 1u);
    post(StorageRoutes::userDataClear);
    EXPECT_TRUE(post(StorageRoutes::projectsList).projects.empty()); // and still signed in

    try {
        post(StorageRoutes::projectsList, {}, "stolen");
        ADD_FAILURE() << "An unknown token was accepted";
    } catch (const GeminiLiveServerStorageError& error) {
        EXPECT_EQ(error.statusCode, 401);
    }
}

TEST_F(ServiceStorageTest, RefusesHalfRecordsWhole)
{
    const HttpReply reply = ask("projects/create",
        {{"project", toJson(project)}, {"session", {{"title", "no id"}}},
            {"plan_items", Json::array()}, {"messages", Json::array()}});
    EXPECT_EQ(reply.status, 400);
    EXPECT_TRUE(post(StorageRoutes::projectsList).projects.empty());
    const Json entries = Json::array({{{"id", "whole"}}, {{"title", "no id"}}});
    EXPECT_EQ(ask("session-history/sync", {{"entries", entries}}).status, 400);
    EXPECT_TRUE(post(StorageRoutes::sessionHistoryList).entries.empty());
}

}
