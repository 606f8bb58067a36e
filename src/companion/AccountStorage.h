#pragma once

#include "StorageQueue.h"
#include "UnloadedSessions.h"
#include "UnsentRecords.h"
#include "account/BetaAccessManager.h"
#include "backend/GeminiLiveServerStorageClient.h"
#include "base/WorkerTask.h"
#include "memory/GeminiLiveWorkflowMemoryStore.h"
#include "projects/QuillfernProjectStore.h"

// What belongs to one account and dies with it: its requests, and what was loaded for it.
class AccountStorage {
public:
    struct Services {
        BetaAccessManager& account;
        GeminiLiveServerStorageClient client;
        SerialQueue& worker; // reads long replies
        Clock& clock;
        QString unsentFilePath = {}; // empty where nothing outlasts the program
    };

    AccountStorage(QString userID, Services services);

    const QString userID;

    StorageQueue projects;
    StorageQueue sessionHistory;
    StorageQueue screenQuestions;
    StorageQueue workflowMemory;
    StorageQueue workingContext;
    StorageQueue userProfile;
    StorageQueue challenges;

    UnloadedSessions unloadedSessions;
    // What was stored when it was loaded. Until then, what is in memory must not replace it.
    std::optional<GeminiLiveWorkflowMemoryStore::Entries> storedWorkflowMemory;
    bool isWorkingContextLoaded = false;
    bool isUserProfileLoaded = false;
    bool areProjectsLoaded = false;
    std::set<QUuid> storedProjectIDs; // as far as we know
    // As the server has it
    std::optional<QuillfernWorkingContextSnapshot> storedWorkingContext;
    std::shared_ptr<const ProjectBundleResponse> projectsForLateRecords; // loaded for them

    std::vector<QUuid> draftIDs; // see RecordDelivery
    // What the service could not store for the moment, while it took others. Goes again later.
    std::vector<UnsentRecord> refusedRecords;
    TaskSlot repeating;
    std::set<QUuid> newRecordIDs; // those that were added meanwhile
    bool mayRestore = true; // false when the data was cleared meanwhile
    TaskSlot restoring; // what an earlier run of the program left

    // False when the user has signed out: then no reply may change what is in memory.
    bool isCurrent() const { return m_isCurrent; }
    // From now on requests take the last token. Drops all but the user's work; then call finish().
    void leave(std::optional<QString> lastToken);
    // Sends all that waits, once.
    Task<> finish(std::stop_token stop);
    // Drops what waits and runs `clear`, which empties the account on the server. What is added
    // later waits for that.
    void clearUserData(StorageQueue::Job clear);
    // For a new start: loads everything again, and doesn't wait any longer for the network.
    void restart();
    // Sends nothing before `other` has ended.
    void startAfter(const Promise<bool>& other);

    template <typename Request, typename Response>
    Task<Response> post(StorageRoute<Request, Response> route, std::type_identity_t<Request> body,
        std::stop_token stop)
    {
        const QString token = co_await accessToken(stop);
        co_return co_await m_services.client.post(route, std::move(body), token, stop);
    }

    // The same with a body that is written down already, for a reply that is not read.
    Task<> postText(QString path, QByteArray body, std::stop_token stop);

    // An empty reply where the server doesn't know the route.
    template <typename Response>
    Task<Response> load(StorageRoute<EmptyRequest, Response> route, std::stop_token stop)
    {
        try {
            co_return co_await post(route, {}, stop);
        } catch (const GeminiLiveServerStorageError& error) {
            if (error.statusCode != 404) throw;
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
        const QString token = co_await accessToken(stop);
        auto pieces = co_await m_services.client.postForPieces(route, std::move(body), token, stop);
        if (!isWanted()) co_return nullptr;
        auto read = [pieces = std::move(pieces), use] {
            return use(fromJson<Response>(parseJson(pieces.join())));
        };
        co_return co_await runOn(m_services.worker, std::move(read), stop);
    }

    Task<std::vector<ChallengeRecord>> loadChallengeRecords(std::stop_token stop);
    // Puts them into the store.
    Task<> loadProjectMessages(QUuid sessionID, QuillfernProjectStore& store, std::stop_token stop);

private:
    // Throws a NoAccessToken or an AccessTokenFailure.
    Task<QString> accessToken(std::stop_token stop);
    std::array<StorageQueue*, 7> queues();

    const Services m_services;
    bool m_isCurrent = true;
    bool m_isFinishing = false;
    std::optional<QString> m_lastToken;
};
