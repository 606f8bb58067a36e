#include "account/SupabaseAuthClient.h"
#include "base/Failure.h"
#include "service/HttpService.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {

const QDateTime noon(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC);

class SupabaseAuthClientTest : public testing::Test {
protected:
    SupabaseAuthClientTest()
    {
        const auto answer = [this](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
            asked = std::move(request);
            co_return ServiceReply{.status = status, .body = reply};
        };
        server.route("POST", "/*", answer);
    }

    template <typename Call>
    QString outcome(Call call)
    {
        try {
            return runTask(call);
        } catch (const std::exception& error) {
            return failureText(error);
        }
    }
    QString refreshed(int withStatus, const QByteArray& withReply)
    {
        status = withStatus;
        reply = withReply;
        return outcome([this](std::stop_token stop) -> Task<QString> {
            const auto session = co_await client.refreshSession("old", stop);
            co_return session.email + " " + QString::number(session.expiresAt);
        });
    }

    HttpService server;
    HttpClient http;
    ManualClock clock{noon};
    SupabaseAuthClient client{
        QUrl(QString("http://127.0.0.1:%1/some/path?a=b#c").arg(server.listen(0))), "key", http,
        clock};
    int status = 200;
    QByteArray reply;
    ServiceRequest asked;
};

TEST_F(SupabaseAuthClientTest, AsksForASessionByCode)
{
    reply = R"({"access_token":"a","refresh_token":"r","expires_in":3600,
        "user":{"id":"u","email":"ada@example.org"}})";
    const auto session = runTask([this](std::stop_token stop) {
        return client.exchangeCodeForSession("code", "verifier", stop);
    });
    EXPECT_EQ(session,
        (SupabaseAuthSession{"a", "r", noon.toSecsSinceEpoch() + 3600, "u", "ada@example.org"}));
    EXPECT_EQ(asked.path, "/auth/v1/token");
    EXPECT_EQ(asked.query.toString(), "grant_type=pkce");
    EXPECT_EQ(asked.json().dump(), R"({"auth_code":"code","code_verifier":"verifier"})");
    EXPECT_EQ(asked.header("apikey"), "key");
    EXPECT_EQ(asked.header("Authorization"), "");
}

TEST_F(SupabaseAuthClientTest, ReadsWholeSessionsOnlyAndTellsWhy)
{
    const QByteArray user = R"("user":{"id":"u","email":"ada@example.org"}})";
    const QByteArray tokens = R"({"access_token":"a","refresh_token":"r",)";
    const QString unreadable = "The data couldn't be read because it isn't in the correct format.";
    const QString incomplete = "Supabase Auth response did not include a complete session.";
    const QString failed = "Google sign-in failed. Try again.";
    struct Case {
        int status;
        QByteArray reply;
        QString outcome;
    };
    for (const Case& c :
        {Case{200, tokens + R"("expires_at":7,"expires_in":9,)" + user, "ada@example.org 7"},
            {200, tokens + R"("expires_at":null,)" + user,
                "ada@example.org " + QString::number(noon.toSecsSinceEpoch())},
            {200, tokens + R"("expires_in":9223372036854775807,)" + user, incomplete},
            {200, tokens + R"("expires_at":-1,)" + user, incomplete},
            {200, R"({"access_token":" ","refresh_token":"r",)" + user, incomplete},
            {200, tokens + R"("expires_at":"7",)" + user, unreadable},
            {200, tokens + R"("user":{"id":"u"}})", unreadable}, {200, "<html>", unreadable},
            {400, R"({"error":"spent","msg":"later"})", "spent"},
            {400, R"({"message":"","error":"spent"})", ""},
            {500, R"({"message":5,"error":"spent"})", failed}, {302, "", failed}})
        EXPECT_EQ(refreshed(c.status, c.reply), c.outcome) << c.reply.data();
}

TEST_F(SupabaseAuthClientTest, CallsTheFunctions)
{
    const auto saveRole = [this](const QByteArray& withReply) {
        reply = withReply;
        return outcome([this](std::stop_token stop) -> Task<QString> {
            co_return co_await client.setAppUserRole("founder", std::nullopt, "token", stop)
                ? "saved"
                : "not saved";
        });
    };
    EXPECT_EQ(saveRole(R"([{"saved":true},{"saved":false}])"), "saved");
    EXPECT_EQ(asked.path, "/rest/v1/rpc/set_app_user_role");
    EXPECT_EQ(asked.json().dump(), R"({"user_role":"founder"})");
    EXPECT_EQ(asked.header("Authorization"), "Bearer token");
    EXPECT_EQ(saveRole("[]"), "Saving your role returned an invalid response.");
    EXPECT_EQ(saveRole(R"({"saved":true})"),
        "The data couldn't be read because it isn't in the correct format.");
    status = 500;
    EXPECT_EQ(saveRole(""), "Could not save your role right now.");
}

}
