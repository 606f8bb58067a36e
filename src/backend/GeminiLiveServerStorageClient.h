#pragma once

#include "Backend.h"
#include "StorageRoutes.h"
#include "base/JsonText.h"

// A status other than success is in statusCode, and nothing else of the reply is told.
class GeminiLiveServerStorageError : public BackendError {
    using BackendError::BackendError;
};

// What has come, with whichever status, has not the form of the service's answers: a gateway's page
// or a redirect, for instance. It says nothing of the request, which may never have arrived.
class NoAnswerOfService : public GeminiLiveServerStorageError {
    using GeminiLiveServerStorageError::GeminiLiveServerStorageError;
};

// Stores and loads what the user makes. Takes any access token, an empty one, too: who has none
// doesn't ask.
class GeminiLiveServerStorageClient {
public:
    explicit GeminiLiveServerStorageClient(Backend backend) : m_backend(std::move(backend)) { }

    template <typename Request, typename Response>
    Task<Response> post(StorageRoute<Request, Response> route, std::type_identity_t<Request> body,
        QString accessToken, std::stop_token stop) const
    {
        const auto pieces =
            co_await postText(route, jsonText(toJson(body)), std::move(accessToken), stop);
        if constexpr (!std::is_void_v<Response>)
            co_return fromJson<Response>(parseJson(pieces.join()));
    }
    // The same with a body that is JSON already. The reply as it came, for who puts long ones
    // together and reads them on another thread.
    Task<QByteArrayList> postText(
        StoragePath route, QByteArray body, QString accessToken, std::stop_token stop) const;

    // Older servers keep one challenge only, and have another route for it.
    Task<std::vector<ChallengeRecord>> loadServerChallengeRecords(
        QString accessToken, std::stop_token stop) const;

private:
    Backend m_backend;
};
