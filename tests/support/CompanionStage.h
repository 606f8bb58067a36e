#pragma once

#include "companion/CompanionStorage.h"
#include "memory/GeminiLiveWorkflowMemoryStore.h"
#include "support/RunTask.h"

#include <QTemporaryDir>

// A running program without session and windows, at a time that stands still. Its clients reach a
// real service.
struct CompanionStage {
    // Without a path for what waits, that ends with the program.
    explicit CompanionStage(const QUrl& service, const QString& unsentFilePath = {})
        : backend{QUrl(service.toString() + "/functions/v1/quillfern-api"), http, clientContext}
        , storage{{account, GeminiLiveServerStorageClient(backend), worker, clock, unsentFilePath},
              memory}
    {
        // Where earlier versions kept challenges
        static const QTemporaryDir dataFolder;
        qputenv("XDG_DATA_HOME", dataFolder.path().toUtf8());
        storage.callbacks.onWorkflowMemoryLoaded = [this](const auto& entries) {
            workflowMemory = GeminiLiveWorkflowMemoryStore::mergedEntries(entries, workflowMemory);
        };
        memory.challenges.onRecordPersisted = [this](const ChallengeRecord& record) {
            storage.queueChallengeRecordSync(record);
        };
    }

    // `session` as SignIn::newSession gives it. The storage hears of it only in signIn().
    void store(const Json& session)
    {
        const auto text = [&](const char* key) { return fromJson<QString>(session[key]); };
        runTask([&](std::stop_token stop) {
            return tokens->saveTokens(text("access_token"), text("refresh_token"), stop);
        });
        settings.remove("areStoredSupabaseTokensVoid");
        settings.set("betaAccessUserID", fromJson<QString>(session["user"]["id"]));
    }
    void signIn(const Json& session)
    {
        store(session);
        if (storage.holdsDataOfAnotherUser()) workflowMemory.clear();
        storage.start();
    }
    void signOut()
    {
        storage.signOut();
        workflowMemory.clear();
        account.signOut(std::nullopt, BetaAccessManager::Email::Clear);
    }

    // Never back
    void advanceTo(const QDateTime& time)
    {
        clock.advance(std::chrono::milliseconds(std::max(0LL, clock.now().msecsTo(time))));
    }
    bool waitUntilLoaded()
    {
        return waitUntil([this] { return !storage.bootstrap().isLoading(); });
    }
    void loadAllMessages()
    {
        for (const auto& session : std::vector(memory.projects.sessions()))
            runTask([&](std::stop_token stop) {
                return storage.loadProjectMessages(session.id, stop);
            });
    }
    // Sends all that waits. Later changes are not stored any more.
    void finish()
    {
        runTask([this](std::stop_token stop) { return storage.finish(stop); });
    }

    // One for all, and early, so that no test reaches the next day
    inline static const QDateTime firstHour = QDateTime(QDate::currentDate(), QTime(1, 0)).toUTC();
    ManualClock clock{firstHour};
    Settings settings;
    HttpClient http;
    QuillfernClientContext clientContext{settings};
    QuillfernAnalytics analytics{clientContext, http};
    Backend backend;
    VolatileSupabaseAuthTokenStore* tokens = new VolatileSupabaseAuthTokenStore;
    BetaAccessManager account{AccountConfiguration({}, {}), settings, http, clock, analytics,
        std::unique_ptr<SupabaseAuthTokenStoring>(tokens), [](const QUrl&) { return false; }};
    SerialQueue worker;
    CompanionState state;
    CompanionMemory memory{state, clock};
    GeminiLiveWorkflowMemoryStore::Entries workflowMemory; // the live session's
    CompanionStorage storage;
};
