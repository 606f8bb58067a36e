#include "BackendFixture.h"

#include "backend/GeminiContextTurnClient.h"
#include "backend/GeminiLiveServerStorageClient.h"
#include "backend/GeminiScreenAnalysisClient.h"
#include "backend/ProjectIntakeClient.h"
#include "backend/WorkingSessionSummaryClient.h"

namespace {

// What every client has to tell, whatever the service does.
class FailuresTest : public BackendTest {
protected:
    struct Client {
        QString path;
        Job ask;
        QString refused; // with %1 for the status and %2 for the reason
        QString garbage = unreadable;
    };

    const GeminiLiveServerStorageClient storage{backend};
    const GeminiScreenAnalysisClient screen{backend, QProcessEnvironment()};
    const GeminiContextTurnClient turn{backend};
    const ProjectIntakeClient intake{backend};
    const ProjectPlanClient plan{backend};
    const WorkingSessionSummaryClient summary{backend};
    const std::vector<Client> clients = {
        {"projects/list",
            [this](std::stop_token stop) -> Task<> {
                co_await storage.post(StorageRoutes::projectsList, {}, "token", stop);
            },
            "Server storage request failed (%1)."},
        {"gemini-screen-analysis",
            [this](std::stop_token stop) -> Task<> {
                co_await screen.analyze({.text = "What?"}, "token", stop);
            },
            "Deep Thinking request failed (%1): %2"},
        {"context-turn",
            [this](std::stop_token stop) -> Task<> {
                co_await turn.requestTurn({.text = "What?"}, {}, "token", stop);
            },
            "Context turn request failed (%1): %2"},
        {"project-intake",
            [this](std::stop_token stop) -> Task<> {
                co_await intake.sendProjectIntakeTurn(
                    {}, {}, false, "token", GeminiResolvedResponseLanguage::English, stop);
            },
            "Project intake failed (%1)."},
        {"project-plan",
            [this](std::stop_token stop) -> Task<> {
                co_await plan.requestPlan(
                    plan.makeRequest({.goal = "A blog", .background = "None"}, "token"), {}, stop);
            },
            "Project planning failed (%1): %2",
            "Quillfern could not read the project planning response."},
        {"working-session-summary",
            [this](
                std::stop_token stop) -> Task<> { co_await summary.summarize({}, "token", stop); },
            "Session summary request failed (%1): %2"},
    };
};

TEST_F(FailuresTest, ReachTheUserInEachClientsWords)
{
    for (const Client& client : clients) {
        SCOPED_TRACE(client.path.toStdString());
        const auto refused = [&client](const QString& status, const QString& reason) {
            return QString(client.refused).replace("%1", status).replace("%2", reason);
        };
        answer(R"({"error":"Busy","code":"upstream"})", 500);
        EXPECT_EQ(failureOf(client.ask), refused("500", "Busy"));
        EXPECT_EQ(asked.path, "/functions/v1/quillfern-api/" + client.path);
        EXPECT_EQ(asked.header("Authorization"), "Bearer token");
        EXPECT_EQ(asked.header("Content-Type"), "application/json");

        answer(R"({"error":"x","code":"supabase_access_token_required"})", 401);
        EXPECT_EQ(failureOf(client.ask), refused("401", "Supabase access token required"));
        answer(R"({"error":"x","upstream_status":"5"})", 500);
        EXPECT_EQ(failureOf(client.ask), refused("500", R"({"error":"x","upstream_status":"5"})"));

        answer("<html>");
        EXPECT_EQ(failureOf(client.ask), client.garbage);
        answer("");
        EXPECT_EQ(failureOf(client.ask), client.garbage);

        answer(R"({"model":"x"})");
        server.addRule({.path = client.path, .cutAfterBytes = 5});
        EXPECT_EQ(failureOf(client.ask), "The connection was lost.");
    }
}

TEST_F(FailuresTest, ARedirectTakesNoTokenElsewhere)
{
    for (const Client& client : clients) {
        reply = ServiceReply::redirect(QUrl(address.toString() + "/elsewhere"));
        questions = 0;
        EXPECT_TRUE(failureOf(client.ask).contains("(302)")) << client.path.toStdString();
        EXPECT_EQ(questions, 1);
    }
}

TEST_F(FailuresTest, AReplyAfterTheAskerHasGoneChangesNothing)
{
    for (const Client& client : clients) {
        bool hasAnswered = false;
        bool hasStopped = false;
        server.route("POST", "/functions/v1/quillfern-api/" + client.path,
            [&](ServiceRequest, std::stop_token stop) -> Task<ServiceReply> {
                hasAnswered = true;
                const auto onEnd = qScopeGuard([&] { hasStopped = true; });
                co_return co_await Promise<ServiceReply>().result(stop);
            });
        bool hasReturned = false;
        TaskSlot job;
        job.start([&](std::stop_token stop) -> Task<> {
            co_await client.ask(stop);
            hasReturned = true;
        });
        EXPECT_TRUE(waitUntil([&] { return hasAnswered; }));
        job.cancel();
        EXPECT_TRUE(waitUntil([&] { return hasStopped; }));
        EXPECT_FALSE(hasReturned);
    }
}

TEST_F(FailuresTest, KeepWhatTheServiceTold)
{
    answer(R"({"error":"Full","code":"busy","upstream_status":503,"upstream_code":"c",
        "upstream_message":"m"})",
        502);
    const QString text = QString::fromUtf8(reply.body);
    try {
        runTask([this](std::stop_token stop) {
            return turn.requestTurn({.text = "What?"}, {}, "", stop);
        });
        FAIL();
    } catch (const GeminiContextTurnClientError& error) {
        EXPECT_EQ(BackendFailure(error), (BackendFailure{502, text, "busy", 503, "c", "m"}));
    }
    EXPECT_EQ(asked.header("Authorization"), "");

    answer("\xff", 500);
    EXPECT_EQ(failureOf(clients[2].ask),
        "Context turn request failed (500): Unknown Deep Thinking error");
    EXPECT_EQ(failureOf(clients[5].ask),
        "Session summary request failed (500): Unknown session summary error");
}

}
