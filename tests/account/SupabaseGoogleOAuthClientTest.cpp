#include "account/SupabaseGoogleOAuthClient.h"

#include <QUrlQuery>

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

const QUrl authBase("https://project.example/auth/v1");
const QUrl redirect("https://site.example/auth/callback?from=a&to=b#end");

struct Flow {
    explicit Flow(SupabaseGoogleOAuthClient& client, const QUrl& redirectURL = redirect)
    {
        slot.start([this, &client, redirectURL](std::stop_token stop) -> Task<> {
            try {
                const auto credentials = co_await client.authenticate(authBase, redirectURL, stop);
                outcome = "code " + credentials.authCode;
            } catch (const SupabaseGoogleOAuthError& error) {
                outcome = error.what();
            }
        });
    }
    QString outcome = "waiting";
    TaskSlot slot;
};

class SupabaseGoogleOAuthClientTest : public testing::Test {
protected:
    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC)};
    QList<QUrl> opened;
    bool hasBrowser = true;
    SupabaseGoogleOAuthClient client{[this](const QUrl& url) {
                                         opened << url;
                                         return hasBrowser;
                                     },
        {"Quillfern"}, clock};
};

TEST_F(SupabaseGoogleOAuthClientTest, OpensTheAuthorizePage)
{
    const Flow flow(client);
    clock.advance(1ms);
    ASSERT_EQ(opened.size(), 1);
    const QUrlQuery query(opened[0]);
    QStringList names;
    for (const auto& [name, value] : query.queryItems()) names << name;
    EXPECT_EQ(
        names.join(' '), "provider redirect_to scopes code_challenge code_challenge_method prompt");
    EXPECT_EQ(opened[0].path(), "/auth/v1/authorize");
    EXPECT_EQ(
        SupabaseGoogleOAuthClient::makeAuthorizeURL(QUrl("https://auth.example/"), redirect, "c")
            .path(),
        "/authorize");
    EXPECT_EQ(query.queryItemValue("redirect_to", QUrl::FullyDecoded), redirect.toString());
    EXPECT_EQ(query.queryItemValue("scopes", QUrl::FullyDecoded), "openid email profile");
}

TEST_F(SupabaseGoogleOAuthClientTest, EveryCallbackEndsTheFlow)
{
    for (const auto& [callback, outcome] : std::vector<std::pair<const char*, const char*>>{
             {"quillfern://auth/callback?code=%20a+b%20", "code a+b"},
             {"quillfern://auth/callback?code=x&error_description=&error=access+denied",
                 "access denied"},
             {"quillfern://auth/callback?code=&code=x",
                 "Google sign-in did not return an activation code."},
             {"other://auth/callback?code=x", "Google sign-in returned an invalid callback."}}) {
        const Flow flow(client);
        clock.advance(1ms);
        client.handleCallback(QUrl(callback));
        clock.advance(1ms);
        EXPECT_EQ(flow.outcome, outcome) << callback;
        client.handleCallback(QUrl("quillfern://auth/callback?code=late"));
        clock.advance(1ms);
        EXPECT_EQ(flow.outcome, outcome) << callback;
    }
}

TEST_F(SupabaseGoogleOAuthClientTest, NewFlowEndsTheOldAndHasItsOwnTime)
{
    const Flow first(client);
    clock.advance(100s);
    const Flow unusable(client, QUrl("no-scheme"));
    clock.advance(1s);
    EXPECT_EQ(unusable.outcome, "Google sign-in redirect is not configured.");
    EXPECT_EQ(first.outcome, "waiting");

    const Flow second(client);
    clock.advance(119s);
    EXPECT_EQ(first.outcome, "Google sign-in was cancelled.");
    EXPECT_EQ(second.outcome, "waiting");
    clock.advance(1s);
    EXPECT_EQ(second.outcome, "Google sign-in timed out. Try again.");

    hasBrowser = false;
    const Flow third(client);
    clock.advance(1ms);
    EXPECT_EQ(third.outcome, "Could not start Google sign-in.");
}

TEST_F(SupabaseGoogleOAuthClientTest, ChallengeFollowsTheStandard)
{
    // The example of RFC 7636, appendix B
    EXPECT_EQ(
        SupabaseGoogleOAuthClient::makeCodeChallenge("dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"),
        "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
    const QString verifier = SupabaseGoogleOAuthClient::makeCodeVerifier();
    EXPECT_EQ(verifier.size(), 56);
    EXPECT_NE(verifier, SupabaseGoogleOAuthClient::makeCodeVerifier());
}

TEST_F(SupabaseGoogleOAuthClientTest, KnowsItsLinks)
{
    for (const auto& [url, isCallback] : std::vector<std::pair<const char*, bool>>{
             {"quillfern://AUTH//Callback/", true}, {"quillfern://auth/callback/more", false},
             {"quillfern://projects/callback", false}, {"quillfern:/auth/callback", false}})
        EXPECT_EQ(SupabaseGoogleOAuthClient::isAuthCallbackURL(QUrl(url)), isCallback) << url;
}

}
