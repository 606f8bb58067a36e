#include "HttpClient.h"

#include <QNetworkReply>
#include <QNetworkRequest>

namespace {

struct Exchange {
    QNetworkReply* reply;
    std::unique_ptr<QObject> listener = std::make_unique<QObject>();

    ~Exchange()
    {
        listener.reset(); // the abort below reports an end, too
        reply->abort();
        reply->deleteLater();
    }
};

HttpReply headOf(const QNetworkReply& reply)
{
    const QVariant length = reply.header(QNetworkRequest::ContentLengthHeader);
    return {.status = reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt(),
        .contentType = reply.header(QNetworkRequest::ContentTypeHeader).toByteArray(),
        .announcedLength = length.isValid() ? length.toLongLong() : -1};
}

}

Task<HttpReply> HttpClient::send(HttpRequest request, std::stop_token stop)
{
    return stream(std::move(request), [](const HttpReply&) { return false; }, {}, stop);
}

Task<HttpReply> HttpClient::stream(
    HttpRequest request, OnHeaders onHeaders, OnData onData, std::stop_token stop)
{
    if (stop.stop_requested()) throw Cancelled{};

    QNetworkRequest prepared(request.url);
    prepared.setAttribute(
        QNetworkRequest::RedirectPolicyAttribute, QNetworkRequest::ManualRedirectPolicy);
    prepared.setTransferTimeout(int(request.timeout.count()));
    for (const auto& [name, value] : request.headers) prepared.setRawHeader(name, value);

    const Exchange exchange{m_network.sendCustomRequest(prepared, request.method, request.body)};
    QNetworkReply* const reply = exchange.reply;
    const Promise<bool> finished;
    QObject::connect(reply, &QNetworkReply::finished, exchange.listener.get(),
        [finished] { finished.resolve(true); });

    enum class Road { Undecided, Streamed, Collected, Ended };
    const auto road = std::make_shared<Road>(Road::Undecided);
    const auto receive = [reply, road, onHeaders, onData, finished] {
        if (*road == Road::Undecided)
            *road = onHeaders(headOf(*reply)) ? Road::Streamed : Road::Collected;
        if (*road != Road::Streamed || !reply->isOpen()) return; // closed by a stop
        const QByteArray data = reply->readAll();
        if (data.isEmpty() || onData(data)) return;
        *road = Road::Ended;
        finished.resolve(true);
    };
    QObject::connect(reply, &QIODevice::readyRead, exchange.listener.get(), receive);
    co_await finished.result(stop);

    // Every status of 400 and above is an error to QNetworkReply: the status decides first. A
    // connection that breaks inside the body leaves an error with a good status.
    HttpReply result = headOf(*reply);
    if (*road == Road::Ended) co_return result;
    const QNetworkReply::NetworkError error = reply->error();
    const bool isBroken = error != QNetworkReply::NoError
        && (result.status < 400 || error == QNetworkReply::OperationCanceledError
            || error == QNetworkReply::RemoteHostClosedError);
    if (result.status == 0 || isBroken) {
        const bool isTimeout =
            error == QNetworkReply::OperationCanceledError || error == QNetworkReply::TimeoutError;
        throw HttpFailure(
            isTimeout ? QStringLiteral("The request timed out.") : reply->errorString(), isTimeout);
    }
    receive();
    if (stop.stop_requested()) throw Cancelled{};
    if (*road == Road::Collected) result.body = reply->readAll();
    co_return result;
}
