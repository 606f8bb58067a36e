#include "account/SupabaseGoogleOAuthClient.h"
#include "app/Configuration.h"
#include "app/WebUILocale.h"
#include "base/HttpClient.h"
#include "base/JsonText.h"
#include "service/Service.h"
#include "support/RunTask.h"

#include <QRegularExpression>

#include <gtest/gtest.h>

namespace {

class SignInTest : public testing::Test {
protected:
    HttpReply ask(const QByteArray& method, const QString& pathAndQuery,
        const QByteArray& body = {}, const QString& accessToken = {})
    {
        HttpRequest request{.method = method,
            .url = QUrl(QString("http://127.0.0.1:%1").arg(port) + pathAndQuery),
            .headers = {{"Content-Type", "application/json"},
                {"Authorization", "Bearer " + accessToken.toUtf8()}, {"apikey", key}},
            .body = body};
        return runTask([&](std::stop_token stop) { return client.send(request, stop); });
    }
    // Picks an account on the sign-in page and gives the code that comes back.
    QString codeFor(
        const QString& verifier, const QByteArray& form = "email=Ada%2Btest%40Example.org")
    {
        const QUrl page = SupabaseGoogleOAuthClient::makeAuthorizeURL(QUrl("http://x/auth/v1"),
            QUrl("quillfern://auth/callback?a=b"),
            SupabaseGoogleOAuthClient::makeCodeChallenge(verifier));
        const HttpReply reply =
            ask("POST", page.path() + "?" + page.query(QUrl::FullyEncoded), form);
        EXPECT_EQ(reply.status, 302);
        EXPECT_TRUE(reply.body.startsWith("quillfern://auth/callback?a=b&code="))
            << reply.body.data();
        return QUrlQuery(QUrl(reply.body)).queryItemValue("code");
    }
    HttpReply redeem(const QString& code, const QString& verifier)
    {
        return ask("POST", "/auth/v1/token?grant_type=pkce",
            jsonText({{"auth_code", toJson(code)}, {"code_verifier", toJson(verifier)}}));
    }
    HttpReply refresh(const Json& token)
    {
        return ask("POST", "/auth/v1/token?grant_type=refresh_token",
            jsonText({{"refresh_token", token}}));
    }

    Service service{":memory:"};
    quint16 port = service.listen(0);
    HttpClient client;
    QByteArray key;
};

TEST_F(SignInTest, CodeServesOnceAndOnlyItsAsker)
{
    EXPECT_EQ(redeem(codeFor("mine"), "guessed").status, 400);
    const QString code = codeFor("mine");
    const HttpReply reply = redeem(code, "mine");
    ASSERT_EQ(reply.status, 200);
    const Json session = parseJson(reply.body);
    EXPECT_EQ(session["user"]["email"], "ada+test@example.org");
    EXPECT_EQ(redeem(code, "mine").status, 400);

    const QString accessToken = fromJson<QString>(session["access_token"]);
    EXPECT_EQ(
        ask("POST", "/rest/v1/rpc/set_app_user_role", R"({"user_role":"founder"})", accessToken)
            .body,
        R"([{"saved":true}])");
    EXPECT_EQ(ask("POST", "/rest/v1/rpc/set_app_user_role", "{}", accessToken + "x").status, 401);
    EXPECT_TRUE(ask("GET", "/auth/v1/authorize").body.contains("ada+test@example.org"));
}

TEST_F(SignInTest, TheFirstPagesAddressIsForWhoTypesNone)
{
    const QByteArray page = ask("GET", "/auth/v1/authorize").body;
    EXPECT_TRUE(page.contains("placeholder=me@quillfern.example>")) << page.data();
    for (const auto& [typed, email] :
        {std::pair("", "me@quillfern.example"), {"ada%40example.org", "ada@example.org"}}) {
        const QString code =
            codeFor("mine", QByteArray("email=") + typed + "&known=me%40quillfern.example");
        EXPECT_EQ(parseJson(redeem(code, "mine").body)["user"]["email"], email);
    }
}

// A page in a browser may do all the rest.
TEST_F(SignInTest, OnlyWhoKnowsTheKeyGetsTokens)
{
    service.signIn().requireKey("secret");
    const QString code = codeFor("mine");
    for (const char* wrong : {"", "local"}) {
        key = wrong;
        EXPECT_EQ(redeem(code, "mine").status, 401) << wrong;
    }
    key = "secret";
    const HttpReply reply = redeem(code, "mine");
    ASSERT_EQ(reply.status, 200);
    const Json token = parseJson(reply.body)["refresh_token"];
    EXPECT_EQ(refresh(token).status, 200);
    key = "";
    EXPECT_EQ(refresh(token).status, 401);
}

TEST_F(SignInTest, RefreshTokenServesOnce)
{
    const Json session = parseJson(redeem(codeFor("mine"), "mine").body);
    const HttpReply second = refresh(session["refresh_token"]);
    EXPECT_EQ(second.status, 200);
    EXPECT_EQ(refresh(session["refresh_token"]).status, 400);
    EXPECT_EQ(refresh(parseJson(second.body)["refresh_token"]).status, 200);
}

TEST_F(SignInTest, PagesSpeakTheProgramsLanguage)
{
    EXPECT_TRUE(ask("GET", "/").body.contains("Quillfern " + Configuration().version.toUtf8()));
    const auto texts = programTexts("zh-Hant-TW");
    QCoreApplication::installTranslator(texts.get());
    static const QRegularExpression unseen(
        "<(style|script)>.*?</\\1>|<[^>]*>", QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression english("[A-Za-z]+ [a-z]+");
    for (const char* path : {"/auth/v1/authorize", "/auth/callback", "/", "/feedback"}) {
        const QString shown = QString::fromUtf8(ask("GET", path).body).replace(unseen, "\n");
        EXPECT_FALSE(shown.contains(english)) << qPrintable(shown);
    }
}

TEST_F(SignInTest, ThePageNamesADamagedFileThatWasPutAside)
{
    const auto page = [&] { return ask("GET", "/auth/v1/authorize").body; };
    EXPECT_FALSE(page().contains("damaged"));
    const QTemporaryDir folder;
    QFile file(folder.filePath("service.sqlite"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(QByteArray(9000, 'x'));
    file.close();
    Service next(file.fileName());
    port = next.listen(0);
    const QStringList names = QDir(folder.path()).entryList({"*.unreadable-*"});
    ASSERT_EQ(names.size(), 1);
    EXPECT_TRUE(page().contains(folder.filePath(names[0]).toUtf8())) << page().data();
}

TEST_F(SignInTest, CallbackPageHandsItsQueryOn)
{
    const QByteArray page = ask("GET", "/auth/callback?code=a%26b&x=%22%3E%3Cscript%3E").body;
    EXPECT_TRUE(page.contains("quillfern://auth/callback?code=a%26b&amp;x=%22%3E%3Cscript%3E"))
        << page.data();
}

}
