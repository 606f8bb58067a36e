#include "GeminiLiveServerStorageClient.h"

#include "base/Failure.h"
#include "base/Localized.h"
#include "base/Text.h"

namespace {

bool isAnswer(const QByteArrayList& pieces, const char* key)
{
    // No gateway has so much to say in JSON, and reading it would keep the main loop busy.
    constexpr qsizetype longReply = 64'000;
    QByteArray text;
    for (const QByteArray& piece : pieces) {
        text += piece.left(longReply);
        if (text.size() >= longReply) return text.trimmed().startsWith('{');
    }
    try {
        const Json reply = parseJson(text);
        return reply.is_object() && (!key || reply.contains(key));
    } catch (const JsonError&) {
        return false;
    }
}

}

Task<QByteArrayList> GeminiLiveServerStorageClient::postText(
    StoragePath route, QByteArray body, QString accessToken, std::stop_token stop) const
{
    HttpRequest request = m_backend.request(route.path, std::nullopt, Json());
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
    const BackendFailure failure{.statusCode = reply.status};
    if (reply.isSuccess()) {
        if (isAnswer(pieces, route.answerKey)) co_return pieces;
        throw NoAnswerOfService(failureText(JsonError("no answer")), failure);
    }
    const QString text = fillFormat(
        localized("Server storage request failed (%d)."), {QString::number(reply.status)});
    if (reply.status < 400 || !reply.isJsonObject()) throw NoAnswerOfService(text, failure);
    throw GeminiLiveServerStorageError(text, failure);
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
