#include "HttpClient.h"

#include "JsonText.h"
#include "Localized.h"

#include <QNetworkInterface>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QNetworkRequest>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QTimer>

namespace {

// Without a proxy Qt 6.4 reads the socket unbuffered, and then takes a chunked body that was cut
// off for a whole one when the first bytes came fast. A proxy that is left to the socket to find is
// none either, but has the socket buffered.
class BufferedConnections : public QNetworkProxyFactory {
public:
    QList<QNetworkProxy> queryProxy(const QNetworkProxyQuery& query) override
    {
        QNetworkProxy leftToTheSocket(QNetworkProxy::DefaultProxy);
        leftToTheSocket.setCapabilities(QNetworkProxy::TunnelingCapability);
        QList<QNetworkProxy> proxies = proxyForQuery(query);
        std::ranges::replace(
            proxies, QNetworkProxy::NoProxy, leftToTheSocket, &QNetworkProxy::type);
        return proxies;
    }
};

// When a connection ends before the answer's first byte, Qt begins the request again, up to four
// times, if it can begin its body again. But the server may be at work on it already.
class BodyForOneTime : public QIODevice {
public:
    explicit BodyForOneTime(QByteArray body) : m_body(std::move(body))
    {
        open(QIODevice::ReadOnly | QIODevice::Unbuffered);
    }
    qint64 size() const override { return m_body.size(); }
    bool reset() override { return false; }

protected:
    qint64 readData(char* data, qint64 limit) override
    {
        const qint64 count = std::min(limit, m_body.size() - pos());
        std::copy_n(m_body.data() + pos(), count, data);
        return count;
    }
    qint64 writeData(const char*, qint64) override { return -1; }

private:
    const QByteArray m_body;
};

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

// Without a network, each host's name is unknown.
bool hasNetwork()
{
    return std::ranges::any_of(QNetworkInterface::allInterfaces(), [](const auto& interface) {
        const auto flags = interface.flags();
        return flags.testFlag(QNetworkInterface::IsRunning)
            && !flags.testFlag(QNetworkInterface::IsLoopBack);
    });
}

HttpFailure::Kind kindOf(QNetworkReply::NetworkError error)
{
    switch (error) {
    case QNetworkReply::OperationCanceledError: // by the transfer's time limit
    case QNetworkReply::TimeoutError:
        return HttpFailure::TimedOut;
    case QNetworkReply::HostNotFoundError:
        return hasNetwork() ? HttpFailure::HostUnreachable : HttpFailure::NetworkUnavailable;
    case QNetworkReply::ConnectionRefusedError:
        return HttpFailure::HostUnreachable;
    case QNetworkReply::TemporaryNetworkFailureError:
    case QNetworkReply::NetworkSessionFailedError:
    case QNetworkReply::UnknownNetworkError: // such as a network without a route
        return HttpFailure::NetworkUnavailable;
    default:
        return HttpFailure::Other;
    }
}

}

bool HttpReply::isJsonObject() const
{
    try {
        return parseJson(body).is_object();
    } catch (const JsonError&) {
        return false;
    }
}

QString withoutKeys(QString refusal)
{
    static const QRegularExpression key("(?<=api_key):[\\w.-]+");
    return refusal.remove(key);
}

LostConnection::LostConnection()
    : HttpFailure(localized("The connection was lost."), NetworkUnavailable)
{
}

Task<HttpReply> HttpClient::send(HttpRequest request, std::stop_token stop)
{
    const auto collect = [](const HttpReply&) { return false; };
    try {
        co_return co_await stream(request, collect, {}, stop);
    } catch (const LostConnection&) {
        if (!request.mayGoTwice && request.method != "GET") throw;
    }
    // After the computer has slept, the other connections that were kept are dead, too.
    HttpClient fresh;
    fresh.m_counts = m_counts;
    co_return co_await fresh.stream(std::move(request), collect, {}, stop);
}

// When the computer has moved to another network, the connections that were kept are dead, and
// nobody tells.
QNetworkAccessManager& HttpClient::network()
{
    const auto addresses = QNetworkInterface::allAddresses();
    if (m_networks.empty() || m_addresses != addresses) {
        std::erase_if(m_networks, [](const std::unique_ptr<QNetworkAccessManager>& old) {
            return !old->findChild<QNetworkReply*>();
        });
        m_networks.push_back(std::make_unique<QNetworkAccessManager>());
        m_networks.back()->setProxyFactory(new BufferedConnections);
        m_addresses = addresses;
    }
    return *m_networks.back();
}

Task<HttpReply> HttpClient::stream(
    HttpRequest request, OnHeaders onHeaders, OnData onData, std::stop_token stop)
{
    if (stop.stop_requested()) throw Cancelled{};
    ++m_counts->begun;
    const auto end = qScopeGuard([counts = m_counts] { ++counts->ended; });

    QNetworkRequest prepared(request.url);
    const bool isPlain = request.method == "GET" && request.headers.empty();
    prepared.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
        isPlain ? QNetworkRequest::NoLessSafeRedirectPolicy
                : QNetworkRequest::ManualRedirectPolicy);
    prepared.setTransferTimeout(int(request.timeout.count()));
    for (const auto& [name, value] : request.headers) prepared.setRawHeader(name, value);

    auto body = std::make_unique<BodyForOneTime>(std::move(request.body));
    // Qt follows no redirect where the body can't begin again.
    const Exchange exchange{isPlain
            ? network().get(prepared)
            : network().sendCustomRequest(prepared, request.method, body.get())};
    QNetworkReply* const reply = exchange.reply;
    body.release()->setParent(reply);
    // Qt's time limit ends with a redirect, and begins again with the first data from there.
    auto* const limit = new QTimer(reply);
    limit->setInterval(request.timeout);
    QObject::connect(reply, &QNetworkReply::redirected, limit, qOverload<>(&QTimer::start));
    QObject::connect(reply, &QIODevice::readyRead, limit, &QTimer::stop);
    QObject::connect(limit, &QTimer::timeout, reply, &QNetworkReply::abort);
    const Promise<bool> finished;
    QObject::connect(reply, &QNetworkReply::finished, exchange.listener.get(),
        [finished] { finished.resolve(true); });

    enum class Road { Undecided, Streamed, Collected, Ended };
    const auto road = std::make_shared<Road>(Road::Undecided);
    const auto receive = [reply, road, onHeaders, onData, finished] {
        if (*road == Road::Undecided)
            *road = onHeaders(headOf(*reply)) ? Road::Streamed : Road::Collected;
        if (*road != Road::Streamed || !reply->isOpen()) return; // closed by a stop
        const QByteArray data = reply->read(1'000'000); // no piece may keep the main loop busy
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
        if (error == QNetworkReply::RemoteHostClosedError
            || error == QNetworkReply::ContentReSendError) // before the answer began
            throw LostConnection();
        const HttpFailure::Kind kind = kindOf(error);
        throw HttpFailure(kind == HttpFailure::TimedOut ? QStringLiteral("The request timed out.")
                                                        : reply->errorString(),
            kind);
    }
    receive();
    while (*road == Road::Streamed && reply->bytesAvailable() > 0) {
        const Promise<bool> nextTurn;
        nextTurn.resolve(true);
        co_await nextTurn.result(stop);
        receive();
    }
    if (stop.stop_requested()) throw Cancelled{};
    if (*road == Road::Collected) result.body = reply->readAll();
    if (!result.isSuccess()) result.body = withoutKeys(QString::fromLatin1(result.body)).toLatin1();
    co_return result;
}
