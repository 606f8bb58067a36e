#pragma once

#include "StorageQueue.h"
#include "UnloadedSessions.h"
#include "account/BetaAccessManager.h"
#include "backend/GeminiLiveServerStorageClient.h"
#include "base/WorkerTask.h"
#include "projects/QuillfernProjectStore.h"

// What belongs to one account: its requests, and what was loaded for it. It lives until the last
// request has ended.
class AccountStorage : public std::enable_shared_from_this<AccountStorage> {
public:
    struct Services {
        BetaAccessManager& account;
        GeminiLiveServerStorageClient client;
        SerialQueue& worker; // reads long replies
        Clock& clock;
        QString unsentFilePath = {}; // empty where nothing outlasts the program
    };
    using Send = std::function<Task<>(AccountStorage&, UnsentRecord, std::stop_token)>;

    AccountStorage(QString userID, Services services, UnsentRecords& disk, Send send);

    const QString userID;

    UnloadedSessions unloadedSessions;
    std::optional<WorkingContextResponse> storedWorkingContext; // as it was seen last
    std::set<QUuid> storedProjectIDs; // as far as we know
    // What was loaded for late records, with all that was sent since.
    struct StoredProjects {
        ProjectBundleResponse bundle;
        QDateTime loadedAt;
    };
    std::optional<StoredProjects> projectsForLateRecords;
    bool areProjectsLoaded = false;
    std::set<QString> unstoredLegacyChallenges; // see StorageBootstrap

    std::map<QString, QUuid> draftIDs; // by what each record is about; see RecordDelivery
    std::size_t olderRecords = 0; // how many the delivery had been given before

    StorageQueue queue;
    TaskSlot restoring; // what an earlier run of the program left

    // False when the user has signed out: then no reply may change what is in memory.
    bool isCurrent() const { return m_isCurrent; }
    // From now on requests take the last token.
    void leave(std::optional<QString> lastToken);
    // For a new start: loads everything again, and doesn't wait any longer for the network.
    void restart();

    template <typename Request, typename Response>
    Task<Response> post(StorageRoute<Request, Response> route, std::type_identity_t<Request> body,
        std::stop_token stop)
    {
        const auto pieces = co_await postText(route, jsonText(toJson(body)), stop);
        if constexpr (!std::is_void_v<Response>)
            co_return fromJson<Response>(parseJson(pieces.join()));
    }

    // The same with a body that is written down already, and the reply as it came.
    Task<QByteArrayList> postText(StoragePath route, QByteArray body, std::stop_token stop);

    // An empty reply where the server doesn't know the route.
    template <typename Response>
    Task<Response> load(StorageRoute<EmptyRequest, Response> route, std::stop_token stop)
    {
        try {
            co_return co_await post(route, {}, stop);
        } catch (const GeminiLiveServerStorageError& error) {
            if (!isUnknownRoute(error)) throw;
        }
        co_return {};
    }

    // For long replies: what `use` makes of it on the worker. None when `isWanted` says so as the
    // reply arrives.
    template <typename Request, typename Response, typename Use>
    Task<std::shared_ptr<std::invoke_result_t<Use, Response>>> postAndRead(
        StorageRoute<Request, Response> route, std::type_identity_t<Request> body, Use use,
        std::stop_token stop, std::function<bool()> isWanted = [] { return true; })
    {
        auto pieces = co_await postText(route, jsonText(toJson(body)), stop);
        if (!isWanted()) co_return nullptr;
        auto read = [pieces = std::move(pieces), use] {
            return use(fromJson<Response>(parseJson(pieces.join())));
        };
        co_return co_await runOn(m_services.worker, std::move(read), stop);
    }

    // For what replaces ours: asks when all that waits has been sent, and again when something was
    // changed meanwhile. Use the result before the next wait. Fails at once while the network is
    // awaited.
    template <typename Result>
    Task<Result> loadBehindChanges(
        StorageKind kind, std::function<Task<Result>(std::stop_token)> ask, std::stop_token stop)
    {
        const auto life = shared_from_this();
        for (;;) {
            co_await queue.whenSent(kind).result(stop);
            const quint64 changes = queue.changesOf(kind);
            auto result = co_await ask(stop);
            if (!m_isCurrent) throw NoAccessToken();
            if (changes == queue.changesOf(kind)) co_return result;
        }
    }

    template <typename Response>
    Task<Response> loadBehindChanges(
        StorageKind kind, StorageRoute<EmptyRequest, Response> route, std::stop_token stop)
    {
        const auto ask = [this, route](std::stop_token stop) { return load(route, stop); };
        return loadBehindChanges<Response>(kind, ask, stop);
    }

    // All messages of a session: those that are stored, and behind them those that wait.
    UnloadedSessions::Messages allMessages(QUuid sessionID, UnloadedSessions::Messages stored);

    Task<ProjectBundleResponse> loadProjects(std::stop_token stop);
    Task<std::vector<ChallengeRecord>> loadChallengeRecords(std::stop_token stop);
    // Puts them into the store.
    Task<> loadProjectMessages(QUuid sessionID, QuillfernProjectStore& store, std::stop_token stop);

private:
    // Throws a NoAccessToken, an AccessTokenFailure or a LostConnection.
    Task<QString> accessToken(std::stop_token stop);

    const Services m_services;
    bool m_isCurrent = true;
    std::optional<QString> m_lastToken;
};
