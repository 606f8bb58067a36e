#pragma once

#include "StorageQueue.h"
#include "account/BetaAccessManager.h"
#include "backend/GeminiLiveServerStorageClient.h"
#include "base/WorkerTask.h"

// What belongs to one account and dies with it: its requests, and what was loaded for it.
class AccountStorage {
public:
    struct Services {
        BetaAccessManager& account;
        GeminiLiveServerStorageClient client;
        SerialQueue& worker;
        Clock& clock;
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

    // Before that, what is in memory must not replace what is stored.
    bool isWorkflowMemoryLoaded = false;
    bool isWorkingContextLoaded = false;
    bool isUserProfileLoaded = false;

    template <typename Request, typename Response>
    Task<Response> post(StorageRoute<Request, Response> route, std::type_identity_t<Request> body,
        std::stop_token stop)
    {
        co_return co_await m_services.client.post(
            route, std::move(body), co_await accessToken(stop), stop);
    }

    // Reads the reply on the worker, and gives it to `use` there.
    template <typename Request, typename Response, typename Use>
    Task<std::shared_ptr<std::invoke_result_t<Use, Response>>> postAndRead(
        StorageRoute<Request, Response> route, std::type_identity_t<Request> body, Use use,
        std::stop_token stop)
    {
        const QByteArray text = co_await m_services.client.postForText(
            route, std::move(body), co_await accessToken(stop), stop);
        const auto read = [text, use] { return use(fromJson<Response>(parseJson(text))); };
        co_return co_await runOn(m_services.worker, read, stop);
    }

    // Throws a NoAccessToken or an AccessTokenFailure.
    Task<QString> accessToken(std::stop_token stop);

private:
    const Services m_services;
};
