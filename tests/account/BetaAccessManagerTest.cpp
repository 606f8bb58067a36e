#include "account/BetaAccessManager.h"

#include "service/HttpService.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

namespace {

// A keyring that may be locked at the start, or ask the user something when it is to save.
struct Keyring : VolatileSupabaseAuthTokenStore {
    Task<> saveTokens(QString accessToken, QString refreshToken, std::stop_token stop) override
    {
        co_await VolatileSupabaseAuthTokenStore::saveTokens(accessToken, refreshToken, stop);
        if (isAsking) co_await Promise<bool>().result(stop);
    }
    std::optional<QString> loadAccessToken() override
    {
        return isLocked ? std::nullopt : VolatileSupabaseAuthTokenStore::loadAccessToken();
    }
    std::optional<QString> loadRefreshToken() override
    {
        return isLocked ? std::nullopt : VolatileSupabaseAuthTokenStore::loadRefreshToken();
    }
    bool isLocked = false;
    bool isAsking = false;
};

class BetaAccessManagerTest : public testing::Test {
protected:
    BetaAccessManagerTest()
    {
        server.route(
            "POST", "/auth/v1/token", [](ServiceRequest, std::stop_token) -> Task<ServiceReply> {
                co_return ServiceReply::json(
                    {{"access_token", "access"}, {"refresh_token", "refresh"}, {"expires_in", 3600},
                        {"user", {{"id", "ada"}, {"email", " Developer@quillfern.example"}}}});
            });
        server.route("POST", "/rest/v1/rpc/record_app_user_sign_in",
            [this](ServiceRequest, std::stop_token stop) -> Task<ServiceReply> {
                ++records;
                if (isRecordHeldBack) co_await recordReleased.result(stop);
                co_return ServiceReply{.status = recordStatus, .body = R"([{"recorded":true}])"};
            });
        environment.insert("SUPABASE_PUBLISHABLE_KEY", "key");
        environment.insert("SUPABASE_URL", QString("http://127.0.0.1:%1").arg(server.listen(0)));
        start();
    }

    void start(std::unique_ptr<Keyring> store = std::make_unique<Keyring>())
    {
        tokens = store.get();
        manager = std::make_unique<BetaAccessManager>(AccountConfiguration(environment, {}),
            settings, http, clock, analytics, std::move(store), [this](const QUrl&) {
                ++openedPages;
                return true;
            });
    }
    bool signInWith(const QString& callback)
    {
        manager->signInWithGoogle();
        const int pages = openedPages;
        return waitUntil([&] { return openedPages > pages; })
            && (manager->googleOAuthClient().handleCallback(QUrl(callback)),
                waitUntil([&] { return !manager->isValidating(); }));
    }

    HttpService server;
    HttpClient http;
    SystemClock clock;
    Settings settings;
    QuillfernClientContext context{settings};
    QuillfernAnalytics analytics{context, http};
    QProcessEnvironment environment;
    Keyring* tokens = nullptr;
    std::unique_ptr<BetaAccessManager> manager;
    int openedPages = 0;
    int records = 0;
    int recordStatus = 200;
    bool isRecordHeldBack = false;
    Promise<bool> recordReleased;
};

const QString callback = "quillfern://auth/callback?code=code";

TEST_F(BetaAccessManagerTest, SignsInAndOut)
{
    EXPECT_FALSE(manager->isGoogleSignedIn());
    ASSERT_TRUE(signInWith(callback));
    EXPECT_EQ(manager->validationErrorMessage(), std::nullopt);
    EXPECT_TRUE(manager->isGoogleSignedIn());
    EXPECT_TRUE(manager->isDeveloperAccount());
    EXPECT_EQ(manager->storedUserID(), "ada");

    manager->setDeveloperModeEnabled(true);
    manager->signOut("Gone", BetaAccessManager::Email::Keep);
    EXPECT_FALSE(manager->isGoogleSignedIn());
    EXPECT_TRUE(manager->isDeveloperModeEnabled());
    EXPECT_EQ(manager->validationErrorMessage(), "Gone");
    manager->signOut(std::nullopt, BetaAccessManager::Email::Clear);
    EXPECT_EQ(manager->signedInEmail(), std::nullopt);
    EXPECT_FALSE(manager->isDeveloperModeEnabled());
    manager->setDeveloperModeEnabled(true);
    EXPECT_FALSE(manager->isDeveloperModeEnabled()) << "not for everybody";
}

TEST_F(BetaAccessManagerTest, StoredSessionNeedsNoBrowser)
{
    ASSERT_TRUE(signInWith(callback));
    manager->signInWithGoogle();
    manager->signInWithGoogle(); // the first one runs
    ASSERT_TRUE(waitUntil([&] { return !manager->isValidating(); }));
    EXPECT_EQ(openedPages, 1);
    EXPECT_EQ(records, 2);
}

TEST_F(BetaAccessManagerTest, SignedInAsSoonAsTheKeyringIsUnlocked)
{
    ASSERT_TRUE(signInWith(callback));
    const auto startLocked = [this] {
        auto keyring = std::make_unique<Keyring>();
        static_cast<void>(keyring->saveTokens("access", "refresh", {}));
        keyring->isLocked = true;
        start(std::move(keyring));
        EXPECT_FALSE(manager->isGoogleSignedIn());
    };
    startLocked();
    tokens->isLocked = false;
    EXPECT_TRUE(waitUntil([&] { return manager->isGoogleSignedIn(); }));
    EXPECT_TRUE(manager->isDeveloperAccount());

    startLocked();
    ASSERT_TRUE(signInWith("quillfern://auth/callback?error=access_denied"));
    tokens->isLocked = false;
    EXPECT_TRUE(waitUntil([&] { return manager->isGoogleSignedIn(); })) << "after another try";

    startLocked();
    openedPages = 0;
    manager->signInWithGoogle();
    ASSERT_TRUE(waitUntil([&] { return openedPages == 1; }));
    tokens->isLocked = false;
    EXPECT_TRUE(waitUntil([&] { return manager->isGoogleSignedIn(); }))
        << "while the browser is open";
    EXPECT_FALSE(manager->isValidating());
    EXPECT_EQ(manager->validationErrorMessage(), std::nullopt);
}

TEST_F(BetaAccessManagerTest, CancelEndsWhateverTheSignInWaitsFor)
{
    tokens->isAsking = true;
    for (const bool isBackFromBrowser : {false, true}) {
        openedPages = 0;
        manager->signInWithGoogle();
        ASSERT_TRUE(waitUntil([&] { return openedPages == 1; }));
        if (isBackFromBrowser) {
            manager->googleOAuthClient().handleCallback(QUrl(callback));
            ASSERT_TRUE(waitUntil([&] { return tokens->loadRefreshToken().has_value(); }));
        }
        manager->cancelSignIn();
        EXPECT_FALSE(manager->isValidating());
        EXPECT_FALSE(manager->isGoogleSignedIn());
        EXPECT_EQ(manager->validationErrorMessage(), "Google sign-in was cancelled.");
        EXPECT_EQ(tokens->loadRefreshToken(), std::nullopt);
    }
    tokens->isAsking = false;
    ASSERT_TRUE(signInWith(callback));
    manager->cancelSignIn(); // a click that comes too late
    EXPECT_TRUE(manager->isGoogleSignedIn());
    EXPECT_EQ(tokens->loadRefreshToken(), "refresh");
}

TEST_F(BetaAccessManagerTest, FailuresReachTheUser)
{
    ASSERT_TRUE(signInWith("quillfern://auth/callback?error=access_denied"));
    EXPECT_EQ(manager->validationErrorMessage(), "access_denied");

    recordStatus = 500;
    ASSERT_TRUE(signInWith(callback));
    EXPECT_EQ(manager->validationErrorMessage(), "Google sign-in failed. Try again.");
    EXPECT_TRUE(manager->isGoogleSignedIn()) << "the session itself is good";

    environment.remove("SUPABASE_PUBLISHABLE_KEY");
    start();
    manager->signInWithGoogle();
    EXPECT_EQ(manager->validationErrorMessage(), "Supabase publishable key is not configured.");
    EXPECT_FALSE(manager->isValidating());
}

TEST_F(BetaAccessManagerTest, SignOutDuringTheSignInHolds)
{
    isRecordHeldBack = true;
    for (const int status : {200, 500}) {
        recordStatus = status;
        recordReleased = {};
        openedPages = records = 0;
        manager->signInWithGoogle();
        ASSERT_TRUE(waitUntil([&] { return openedPages == 1; }));
        manager->googleOAuthClient().handleCallback(QUrl(callback));
        ASSERT_TRUE(waitUntil([&] { return records == 1; }));
        EXPECT_TRUE(manager->isGoogleSignedIn());
        manager->signOut(std::nullopt, BetaAccessManager::Email::Clear);
        recordReleased.resolve(true);
        ASSERT_TRUE(waitUntil([&] { return !manager->isValidating(); }));
        EXPECT_FALSE(manager->isGoogleSignedIn());
        EXPECT_EQ(manager->validationErrorMessage(), std::nullopt);
        EXPECT_EQ(tokens->loadRefreshToken(), std::nullopt);
    }
}

TEST_F(BetaAccessManagerTest, TokensRefreshedDuringTheSignInStay)
{
    isRecordHeldBack = true;
    manager->signInWithGoogle();
    ASSERT_TRUE(waitUntil([&] { return openedPages == 1; }));
    manager->googleOAuthClient().handleCallback(QUrl(callback));
    ASSERT_TRUE(waitUntil([&] { return records == 1; }));
    runTask([&](std::stop_token stop) { return tokens->saveTokens("newer", "newer", stop); });
    recordReleased.resolve(true);
    ASSERT_TRUE(waitUntil([&] { return !manager->isValidating(); }));
    EXPECT_EQ(tokens->loadRefreshToken(), "newer");
}

TEST(AccountConfiguration, TakesWhatIsUsable)
{
    QProcessEnvironment environment;
    environment.insert("SUPABASE_URL", " https://other.example/path ");
    environment.insert("SUPABASE_AUTH_URL", "not a url");
    environment.insert("SUPABASE_PUBLISHABLE_KEY", "$(KEY)");
    Configuration build;
    const AccountConfiguration configuration(environment, build);
    EXPECT_EQ(configuration.supabaseURL, QUrl("https://other.example/path"));
    EXPECT_EQ(configuration.authURL, QUrl("https://other.example/auth/v1"));
    EXPECT_EQ(configuration.publishableKey, std::nullopt);
    EXPECT_EQ(configuration.redirectURL, QUrl("https://quillfern.example/auth/callback"));
    environment.insert("SUPABASE_URL", "http://other.example");
    EXPECT_EQ(AccountConfiguration(environment, build).supabaseURL, build.supabase)
        << "no tokens in the clear";
    build.name = "quillfern-dev";
    EXPECT_EQ(AccountConfiguration({}, build).redirectURL,
        QUrl("https://quillfern.example/auth/dev/callback"));
}

TEST(AccountConfiguration, BuildMayCarryItsOwnValues)
{
    Configuration build;
    build.supabasePublishableKey = "built in";
    build.supabaseAuth = QUrl("https://sign-in.example/auth/v1");
    build.signInRedirect = QUrl("https://sign-in.example/back");
    const AccountConfiguration carried({}, build);
    EXPECT_EQ(carried.publishableKey, "built in");
    EXPECT_EQ(carried.authURL, build.supabaseAuth);
    EXPECT_EQ(carried.redirectURL, build.signInRedirect);

    QProcessEnvironment environment;
    environment.insert("SUPABASE_PUBLISHABLE_KEY", "other");
    environment.insert("SUPABASE_URL", "https://other.example");
    const AccountConfiguration other(environment, build);
    EXPECT_EQ(other.publishableKey, "other");
    EXPECT_EQ(other.authURL, QUrl("https://other.example/auth/v1"));
}

}
