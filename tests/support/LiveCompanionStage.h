#pragma once

#include "companion/CompanionManager.h"
#include "live/providers/LiveProviders.h"
#include "support/LiveSessionFakes.h"
#include "support/RunTask.h"

#include <QBuffer>
#include <QImage>
#include <QTemporaryDir>

struct FakePermissions : Permissions {
    bool canReadScreen() const override { return mayReadScreen; }
    bool canWatchKeys() const override { return mayWatchKeys; }
    bool mayReadScreen = true;
    bool mayWatchKeys = true;
};

struct FakeBarWindows : AdaptiveBarWindowManager {
    void takeKeyboard() override { }
    void setOpacity(double) override { }
    Task<> fade(double, std::chrono::milliseconds, std::stop_token) override { co_return; }
};

// A whole program without windows and devices, at a time that stands still. Without a service there
// is no network.
struct LiveCompanionStage {
    // `session` as SignIn::newSession gives it.
    explicit LiveCompanionStage(
        const Json& session = {{"access_token", "token"}, {"refresh_token", "refresh"},
            {"user", {{"id", "ada"}, {"email", "ada@example.org"}}}},
        const QUrl& service = noService, const QString& unsentFilePath = {},
        const QDateTime& now = QDateTime::currentDateTimeUtc())
        : service(service)
        , unsentFilePath(unsentFilePath)
        , clock(now)
    {
        // Where earlier versions kept their files
        static const QTemporaryDir dataFolder;
        qputenv("XDG_DATA_HOME", dataFolder.path().toUtf8());
        settings.set("hasScreenContentPermission", true);
        settings.set("hasCompletedGeminiLiveOnboarding", true);
        settings.set("geminiLiveListeningMode", "handsFree");
        screen.picture = picture;
        store(session);
        account = std::make_unique<BetaAccessManager>(AccountConfiguration(environment(), {}),
            settings, http, clock, analytics, std::unique_ptr<SupabaseAuthTokenStoring>(tokens),
            [](const QUrl&) { return false; });
        companion = std::make_unique<CompanionManager>(services());
        companion->start();
        if (service == noService) companion->storage().stop(); // a talk would wait for it
        run();
    }
    ~LiveCompanionStage() { companion = nullptr; }

    // Somebody signs in after a sign-out.
    void signIn(const Json& session)
    {
        store(session);
        account->signInWithGoogle();
        if (!waitUntil([this] { return account->isGoogleSignedIn() && !account->isValidating(); }))
            throw std::runtime_error("nobody is signed in");
        companion->start();
        run();
    }

    // For another program of the same user
    CompanionSurroundings services()
    {
        return {.account = *account,
            .backend = backend,
            .makeClient = [this](auto provider,
                              auto setup) { return makeClient(provider, std::move(setup)); },
            .inputs = {.microphone = microphone,
                .playback = playback,
                .screen = screen,
                .sounds = sounds,
                .currentApplicationContextText = [](const auto&) { return std::nullopt; },
                .screenVisibilityNote = [] { return std::nullopt; },
                .preferredLanguages = [] { return QStringList{"en-GB"}; }},
            .takePicture = [this](double, std::stop_token stop) { return takePicture(stop); },
            .permissions = permissions,
            .screens = [] { return AdaptiveBarScreens{{1, QRectF(0, 0, 1920, 1080)}}; },
            .makeBarWindows = [](auto&) { return std::make_unique<FakeBarWindows>(); },
            .analytics = analytics,
            .clientContext = clientContext,
            .notifications = notifications,
            .settings = settings,
            .clock = clock,
            .unsentFilePath = unsentFilePath};
    }

    void run(std::chrono::milliseconds time = {}) { clock.advance(time); }
    // The same while answers come in from the network.
    template <typename Condition>
    bool runUntil(Condition condition)
    {
        return waitUntil([&] {
            run(std::chrono::milliseconds(5));
            return condition();
        });
    }
    GeminiLiveSessionStatus status() const { return companion->session().state().status(); }
    const AdaptiveBarState& shown() const { return companion->bar().state(); }
    QuillfernProjectStore& projects() { return companion->memory().projects; }
    QuillfernLiveClientListener& model() const { return client->events(); }

    static QByteArray blankPicture()
    {
        QByteArray jpeg;
        QBuffer buffer(&jpeg);
        QImage image(32, 24, QImage::Format_RGB32);
        image.fill(Qt::white);
        image.save(&buffer, "jpeg");
        return jpeg;
    }

    inline static const QUrl noService{"http://127.0.0.1:9"};
    const QUrl service;
    const QString unsentFilePath; // without one, what waits to be stored ends with the program
    ManualClock clock;
    Settings settings;
    HttpClient http;
    QuillfernClientContext clientContext{settings};
    QuillfernAnalytics analytics{clientContext, http};
    Notifications notifications;
    VolatileSupabaseAuthTokenStore* const tokens = new VolatileSupabaseAuthTokenStore;
    std::unique_ptr<BetaAccessManager> account;
    const Backend backend{
        QUrl(service.toString() + "/functions/v1/quillfern-api"), http, clientContext};

    int soundCount = 0;
    GeminiLiveSessionSounds sounds{
        settings, std::make_unique<FakeSound>(soundCount), std::make_unique<FakeSound>(soundCount)};
    FakeMicrophone microphone;
    FakePlayback playback;
    FakeScreen screen;
    FakePermissions permissions;
    QByteArray picture = blankPicture(); // empty where none can be taken

    // The model is a stand-in, unless there are providers.
    std::unique_ptr<LiveProviders> providers;
    bool confirmsAtOnce = true;
    int openClients = 0;
    FakeLiveClient* client = nullptr;

    std::unique_ptr<CompanionManager> companion;

private:
    void store(const Json& session)
    {
        const auto text = [&](const char* key) { return fromJson<QString>(session[key]); };
        runTask([&](std::stop_token stop) {
            return tokens->saveTokens(text("access_token"), text("refresh_token"), stop);
        });
        settings.remove("areStoredSupabaseTokensVoid");
        settings.set("betaAccessUserID", fromJson<QString>(session["user"]["id"]));
        settings.set("betaAccessEmail", fromJson<QString>(session["user"]["email"]));
    }
    QProcessEnvironment environment() const
    {
        QProcessEnvironment environment;
        environment.insert("SUPABASE_URL", service.toString());
        environment.insert("SUPABASE_PUBLISHABLE_KEY", "local");
        return environment;
    }
    std::unique_ptr<QuillfernLiveClient> makeClient(
        QuillfernLiveProvider provider, QuillfernLiveClientSetup setup)
    {
        if (providers) return providers->makeClient(provider, std::move(setup));
        auto made = std::make_unique<FakeLiveClient>(std::move(setup), openClients);
        client = made.get();
        if (confirmsAtOnce) client->confirmation.resolve(true);
        return made;
    }
    Task<QByteArray> takePicture(std::stop_token)
    {
        if (picture.isEmpty()) throw std::runtime_error("no picture");
        co_return picture;
    }
};
