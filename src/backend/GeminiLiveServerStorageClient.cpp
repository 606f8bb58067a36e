#include "GeminiLiveServerStorageClient.h"

#include "base/Localized.h"
#include "base/Text.h"

Task<QByteArrayList> GeminiLiveServerStorageClient::postText(
    QString path, QByteArray body, QString accessToken, std::stop_token stop) const
{
    HttpRequest request = m_backend.request(path, std::nullopt, Json());
    request.body = std::move(body);
    if (!request.url.isValid())
        throw GeminiLiveServerStorageError(localized("Could not build server storage URL."));
    request.headers.emplace_back("Authorization", "Bearer " + accessToken.toUtf8());
    QByteArrayList pieces;
    const auto isSuccess = [](const HttpReply& reply) { return reply.isSuccess(); };
    const auto add = [&pieces](const QByteArray& piece) {
        pieces += piece;
        return true;
    };
    const HttpReply reply =
        co_await m_backend.http.stream(std::move(request), isSuccess, add, stop);
    if (!reply.isSuccess())
        throw GeminiLiveServerStorageError(
            fillFormat(
                localized("Server storage request failed (%d)."), {QString::number(reply.status)}),
            {.statusCode = reply.status});
    co_return pieces;
}

Task<std::vector<ChallengeRecord>> GeminiLiveServerStorageClient::loadServerChallengeRecords(
    QString accessToken, std::stop_token stop) const
{
    try {
        co_return (co_await post(StorageRoutes::challengeList, {}, accessToken, stop)).records;
    } catch (const GeminiLiveServerStorageError& error) {
        if (error.statusCode != 404) throw;
    }
    const auto reply = co_await post(StorageRoutes::challengeLoad, {}, accessToken, stop);
    if (!reply.record) co_return {};
    co_return {*reply.record};
}
