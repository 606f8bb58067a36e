#include "account/StoredSession.h"

#include "service/HttpService.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

const QDateTime noon(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC);

// A keyring that may be locked, refuse to save or take its time.
struct Keyring : VolatileSupabaseAuthTokenStore {
    Task<> saveTokens(QString accessToken, QString refreshToken, std::stop_token stop) override
    {
        co_await VolatileSupabaseAuthTokenStore::saveTokens(accessToken, refreshToken, stop);
        if (isSlow) co_await Promise<bool>().result(stop);
        if (isRefusing) throw SupabaseAuthTokenStoreError(1);
    }
    void clearTokens() override
    {
        if (!isLocked) VolatileSupabaseAuthTokenStore::clearTokens();
    }
    bool isLocked = false;
    bool isRefusing = false;
    bool isSlow = false;
};

// Answers a refresh as the real service does: a token serves once.
class StoredSessionTest : public testing::Test {
protected:
    StoredSessionTest()
    {
        server.route("POST", "/auth/v1/token",
            [this](ServiceRequest request, std::stop_token stop) -> Task<ServiceReply> {
                ++refreshes;
                if (isHeldBack) co_await released.result(stop);
                const auto token = fromJson<QString>(request.json()["refresh_token"]);
                if (isGatewayInTheWay) co_return ServiceReply::html("<h1>Blocked</h1>", status);
                if (status != 200 || !spentTokens.insert(token).second)
                    co_return ServiceReply::json({{"msg", "No"}}, status == 200 ? 400 : status);
                const std::string number = std::to_string(spentTokens.size());
                co_return ServiceReply::json({{"access_token", "access " + number},
                    {"refresh_token", "refresh " + number}, {"expires_in", 3600},
                    {"user", {{"id", "ada"}, {"email", "ada@example.org"}}}});
            });
    }

    void signIn(qint64 secondsLeft, const QString& name = "ada", int number = 0)
    {
        runTask([&](std::stop_token stop) {
            return session.store(
                {QString("access %1").arg(number), QString("refresh %1").arg(number),
                    noon.toSecsSinceEpoch() + secondsLeft, name, name + "@e.org"},
                stop);
        });
    }
    QString token()
    {
        try {
            return runTask([this](std::stop_token stop) {
                return session.validAccessToken(stop);
            }).value_or("none");
        } catch (const std::exception&) {
            return "error";
        }
    }

    HttpService server;
    QUrl url{QString("http://127.0.0.1:%1").arg(server.listen(0))};
    HttpClient http;
    ManualClock clock{noon};
    Settings settings;
    Keyring tokens;
    StoredSession session{
        settings, tokens, clock, [this] { return SupabaseAuthClient(url, "key", http, clock); }};
    int refreshes = 0;
    std::set<QString> spentTokens;
    int status = 200;
    bool isGatewayInTheWay = false;
    bool isHeldBack = false;
    Promise<bool> released;
};

TEST_F(StoredSessionTest, RefreshesFiveMinutesAhead)
{
    EXPECT_EQ(token(), "none");
    signIn(301);
    EXPECT_EQ(token(), "access 0");
    signIn(300);
    EXPECT_EQ(token(), "access 1");
    EXPECT_EQ(token(), "access 1");
    EXPECT_EQ(refreshes, 1);
    EXPECT_EQ(session.email(), "ada@example.org");
}

TEST_F(StoredSessionTest, ATokenThatTheServerRefusesIsRenewedOnceInFiveMinutes)
{
    signIn(3600);
    session.handleRefusedToken("an older one");
    EXPECT_EQ(token(), "access 0");
    session.handleRefusedToken("access 0");
    EXPECT_EQ(token(), "access 1");
    session.handleRefusedToken("access 1");
    EXPECT_EQ(token(), "access 1");
    // By a clock that is behind, each one runs out too early.
    clock.advance(50min);
    session.handleRefusedToken("access 1");
    EXPECT_EQ(token(), "access 2");
    EXPECT_EQ(refreshes, 2);
}

TEST_F(StoredSessionTest, OnlyARefusalEndsTheSession)
{
    for (const int temporary : {302, 408, 429, 500, 503}) {
        status = temporary;
        signIn(60);
        EXPECT_EQ(token(), "access 0") << temporary << ": it still serves for a minute";
        signIn(-1);
        EXPECT_EQ(token(), "error") << temporary;
        EXPECT_TRUE(session.hasTokens()) << temporary;
    }
    isGatewayInTheWay = true;
    for (const int ofPage : {200, 400, 401, 403}) {
        status = ofPage;
        signIn(-1);
        EXPECT_EQ(token(), "error") << ofPage;
        EXPECT_TRUE(session.hasTokens()) << ofPage;
    }
    isGatewayInTheWay = false;
    for (const int refusal : {400, 401, 403}) {
        status = refusal;
        signIn(60);
        EXPECT_EQ(token(), "none") << refusal;
        EXPECT_FALSE(session.hasTokens()) << refusal;
        EXPECT_EQ(session.userID(), std::nullopt);
        EXPECT_EQ(session.email(), "ada@e.org");
    }
    status = 200;
    url = QUrl("http://127.0.0.1:1");
    signIn(60);
    EXPECT_EQ(token(), "access 0") << "without a network";
}

TEST_F(StoredSessionTest, AskersShareOneRefreshAndNoneStopsIt)
{
    signIn(0);
    isHeldBack = true;
    QStringList seen;
    std::vector<std::unique_ptr<TaskSlot>> askers;
    for (int asker = 0; asker < 100; ++asker) {
        askers.push_back(std::make_unique<TaskSlot>());
        askers.back()->start([&](std::stop_token stop) -> Task<> {
            seen << (co_await session.validAccessToken(stop)).value_or("none");
        });
    }
    ASSERT_TRUE(waitUntil([&] { return refreshes == 1; }));
    askers.erase(askers.begin());
    released.resolve(true);
    EXPECT_TRUE(waitUntil([&] { return seen.size() == 99; }));
    EXPECT_EQ(seen.count("access 1"), 99);
    EXPECT_EQ(refreshes, 1);
}

TEST_F(StoredSessionTest, LateOutcomeLeavesAnotherAccountAlone)
{
    for (const int outcome : {200, 400}) {
        signIn(0);
        status = outcome;
        isHeldBack = true;
        released = {};
        QString seen;
        TaskSlot asker;
        asker.start([&](std::stop_token stop) -> Task<> {
            seen = (co_await session.validAccessToken(stop)).value_or("none");
        });
        ASSERT_TRUE(waitUntil([&] { return refreshes > 0; }));
        session.clear();
        signIn(3600, "bob", 7);
        released.resolve(true);
        EXPECT_TRUE(waitUntil([&] { return !seen.isEmpty(); }));
        EXPECT_EQ(seen, "access 7") << outcome;
        EXPECT_EQ(session.userID(), "bob") << outcome;
        refreshes = 0;
    }
}

TEST_F(StoredSessionTest, SignOutDuringAFailingRefreshIsNoError)
{
    signIn(0);
    status = 503;
    isHeldBack = true;
    QString seen;
    TaskSlot asker;
    asker.start([&](std::stop_token stop) -> Task<> {
        seen = (co_await session.validAccessToken(stop)).value_or("none");
    });
    ASSERT_TRUE(waitUntil([&] { return refreshes > 0; }));
    session.clear();
    released.resolve(true);
    EXPECT_TRUE(waitUntil([&] { return !seen.isEmpty(); }));
    EXPECT_EQ(seen, "none");
}

TEST_F(StoredSessionTest, SignOutLastsWhenTheKeyringIsLocked)
{
    const auto isSignedInAfterAStart = [this] {
        return StoredSession(settings, tokens, clock, [] { return std::nullopt; }).hasTokens();
    };
    signIn(3600);
    EXPECT_TRUE(isSignedInAfterAStart());
    tokens.isLocked = true;
    session.clear();
    tokens.isLocked = false;
    EXPECT_FALSE(isSignedInAfterAStart());
    signIn(3600);
    EXPECT_TRUE(isSignedInAfterAStart());
}

TEST_F(StoredSessionTest, SignInAfterAnotherOutlastsAnEndDuringItsSaving)
{
    const auto userAfterAStart = [this] {
        const StoredSession renewed(settings, tokens, clock, [] { return std::nullopt; });
        return renewed.hasTokens() ? renewed.userID().value_or("unknown") : "nobody";
    };
    for (const bool hasSignedOut : {true, false}) {
        SCOPED_TRACE(hasSignedOut);
        signIn(3600);
        if (hasSignedOut) session.clear();
        tokens.isSlow = true;
        std::stop_source end;
        const Task<> saving = session.store(
            {"access 1", "refresh 1", noon.toSecsSinceEpoch() + 3600, "bob", "bob@e.org"},
            end.get_token());
        end.request_stop();
        EXPECT_EQ(userAfterAStart(), "bob");

        tokens.isSlow = false;
        static_cast<void>(tokens.saveTokens("access 0", "refresh 0", {}));
        EXPECT_EQ(userAfterAStart(), "nobody") << "the earlier sign-in is all that the keyring has";
    }
}

TEST_F(StoredSessionTest, RefreshesTokensWhoseSavingWasCutOff)
{
    tokens.isSlow = true;
    std::stop_source end;
    const Task<> saving = session.store(
        {"access 0", "refresh 0", noon.toSecsSinceEpoch(), "ada", "ada@e.org"}, end.get_token());
    end.request_stop();
    tokens.isSlow = false;
    EXPECT_EQ(session.storedAccessToken(), "access 0");
    EXPECT_EQ(token(), "access 1");
}

TEST_F(StoredSessionTest, RefreshedTokensServeWhileTheKeyringAsksTheUser)
{
    signIn(0);
    tokens.isSlow = true;
    EXPECT_EQ(token(), "access 1");
}

TEST_F(StoredSessionTest, RefreshedTokensThatCannotBeSavedServeUntilTheEnd)
{
    signIn(0);
    tokens.isRefusing = true;
    EXPECT_EQ(token(), "access 1");
    EXPECT_EQ(token(), "access 1");
    EXPECT_EQ(refreshes, 1);
    tokens.isRefusing = false;
    static_cast<void>(tokens.saveTokens("access 0", "refresh 0", {})); // what the keyring has
    const StoredSession renewed(settings, tokens, clock, [] { return std::nullopt; });
    EXPECT_FALSE(renewed.hasTokens()) << "what was saved is spent";
    tokens.isRefusing = true;

    EXPECT_THROW(signIn(3600), SupabaseAuthTokenStoreError);
    EXPECT_FALSE(session.hasTokens());
}

TEST_F(StoredSessionTest, TakesOverTokensOfAnEarlierForm)
{
    settings.set("supabaseAccessToken", " a ");
    settings.set("supabaseRefreshToken", "r\n");
    const StoredSession renewed(settings, tokens, clock, [] { return std::nullopt; });
    EXPECT_TRUE(renewed.hasTokens()) << "the program starts signed in";
    EXPECT_FALSE(settings.contains("supabaseRefreshToken"));
    EXPECT_EQ(tokens.loadAccessToken(), "a");
    EXPECT_EQ(tokens.loadRefreshToken(), "r");
}

TEST(StoredSession, FindsTheUserInTheToken)
{
    const auto tokenWith = [](const QByteArray& payload) {
        return "head."
            + payload.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals)
            + ".sign";
    };
    const QByteArray accented = R"({"sub":" ada\u00fc?>~ "})";
    EXPECT_EQ(StoredSession::userIDFromAccessToken(tokenWith(accented)), QString("adaü?>~"));
    for (const QByteArray& token : {tokenWith("{\"sub\":5}"), tokenWith("[]"), tokenWith("{"),
             QByteArray("single"), QByteArray("a.$$$.b")})
        EXPECT_EQ(StoredSession::userIDFromAccessToken(token), std::nullopt) << token.data();
}

}
