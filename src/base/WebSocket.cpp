#include "WebSocket.h"

#include "HttpClient.h"
#include "Localized.h"

#include <QNetworkProxy>
#include <QNetworkRequest>
#include <QTcpSocket>
#include <QUdpSocket>

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

// Qt puts the name of one of its functions before what the other side has refused.
constexpr char handshakeMark[] = "::processHandshake: ";

QString errorTextOf(QAbstractSocket::SocketError error, const QWebSocket& socket)
{
    if (error == QAbstractSocket::UnknownSocketError // none at all
        || error == QAbstractSocket::RemoteHostClosedError)
        return localized("The connection was closed");
    QString text = socket.errorString().section(handshakeMark, -1);
    if (text.endsWith('.')) text.chop(1);
    return text;
}

// Left to itself the socket asks for a way for "tcp://", and desktops have one for web addresses
// only.
QNetworkProxy wayTo(QUrl url)
{
    url.setScheme(url.scheme() == "wss" ? "https" : "http");
    const auto ways = QNetworkProxyFactory::proxyForQuery(QNetworkProxyQuery(url));
    const auto serves = [](const QNetworkProxy& way) {
        return way.capabilities().testFlag(QNetworkProxy::TunnelingCapability);
    };
    const auto found = std::ranges::find_if(ways, serves);
    return found == ways.end() ? QNetworkProxy(QNetworkProxy::NoProxy) : *found;
}

// With TLS or a proxy one socket lies within another. The innermost one is the line.
tcp_info stateOfLine(const QWebSocket& socket)
{
    tcp_info state{};
    socklen_t size = sizeof state;
    if (const auto lines = socket.findChildren<QTcpSocket*>(); !lines.isEmpty())
        getsockopt(int(lines.last()->socketDescriptor()), IPPROTO_TCP, TCP_INFO, &state, &size);
    return state;
}

// Whether any route leads away. These addresses are nobody's, and nothing is sent there.
bool hasWayOut()
{
    return std::ranges::any_of(std::array{"192.0.2.1", "2001:db8::1"}, [](const char* address) {
        QUdpSocket socket;
        socket.setProxy(QNetworkProxy::NoProxy);
        socket.connectToHost(QHostAddress(address), 9);
        return socket.state() == QAbstractSocket::ConnectedState;
    });
}

}

WebSocket::WebSocket(const Request& request, Clock& clock, OnMessage onMessage, OnEnd onEnd)
    : m_socket(new QWebSocket)
    , m_onEnd(std::move(onEnd))
{
    QObject::connect(m_socket, &QWebSocket::connected, &m_listener, [this, &clock] {
        m_wasConnected = true;
        m_limit.start([this, &clock](std::stop_token stop) { return watch(clock, stop); });
        for (const QByteArray& text : std::exchange(m_waiting, {})) send(text);
    });
    const auto noteAnswer = [this, &clock] { m_lastAnswer = clock.now(); };
    QObject::connect(m_socket, &QWebSocket::pong, &m_listener, noteAnswer);
    QObject::connect(m_socket, &QWebSocket::textMessageReceived, &m_listener, noteAnswer);
    QObject::connect(m_socket, &QWebSocket::binaryMessageReceived, &m_listener, noteAnswer);
    QObject::connect(m_socket, &QWebSocket::textMessageReceived, &m_listener,
        [onMessage](const QString& text) { onMessage(text.toUtf8()); });
    QObject::connect(m_socket, &QWebSocket::binaryMessageReceived, &m_listener, onMessage);

    // Comes before the end when the other side closes. The close code alone doesn't tell: it is
    // "normal" for a broken connection, too.
    QObject::connect(
        m_socket, &QWebSocket::aboutToClose, &m_listener, [this] { m_wasClosedByPeer = true; });
    // Queued, as both may come from open(). A refused handshake is an error without a
    // disconnection, and only the signal tells which.
    QObject::connect(
        m_socket, &QWebSocket::disconnected, &m_listener,
        [this] { end(errorTextOf(m_socket->error(), *m_socket)); }, Qt::QueuedConnection);
    QObject::connect(
        m_socket, qOverload<QAbstractSocket::SocketError>(&QWebSocket::error), &m_listener,
        [this](QAbstractSocket::SocketError error) { end(errorTextOf(error, *m_socket)); },
        Qt::QueuedConnection);

    QNetworkRequest prepared(request.url);
    for (const auto& [name, value] : request.headers) prepared.setRawHeader(name, value);
    m_socket->setProxy(wayTo(request.url));
    m_socket->open(prepared);
    m_limit.start([this, &clock](std::stop_token stop) -> Task<> {
        co_await clock.sleep(1min, stop);
        end(localized("The connection timed out"));
    });
}

WebSocket::~WebSocket()
{
    if (m_socket->state() != QAbstractSocket::ConnectedState) {
        m_socket->deleteLater();
        return;
    }
    // Stays until its last words are written, but not for ever.
    QObject::connect(m_socket, &QWebSocket::disconnected, m_socket, &QObject::deleteLater);
    QTimer::singleShot(5s, m_socket, &QObject::deleteLater);
    m_socket->close(QWebSocketProtocol::CloseCodeGoingAway);
}

void WebSocket::send(const QByteArray& text)
{
    if (!m_onEnd) return;
    if (m_socket->state() == QAbstractSocket::ConnectedState)
        m_socket->sendTextMessage(QString::fromUtf8(text));
    else
        m_waiting.push_back(text);
}

qint64 WebSocket::unsentBytes() const
{
    qint64 bytes = stateOfLine(*m_socket).tcpi_notsent_bytes;
    // Each of the sockets keeps a part.
    for (const auto* const line : m_socket->findChildren<QTcpSocket*>())
        bytes += line->bytesToWrite();
    return bytes;
}

Task<> WebSocket::watch(Clock& clock, std::stop_token stop)
{
    quint64 arrivedBytes = 0;
    QDateTime turn;
    QDateTime lastArrival = m_lastAnswer = clock.now();
    const auto isWithin = [&clock](std::chrono::milliseconds limit, const QDateTime& time) {
        return time.msecsTo(clock.now()) < limit.count();
    };
    // Some answer a ping after half a minute. That it arrives isn't enough: a proxy on this
    // computer takes it on a dead line, too.
    while (isWithin(20s, std::max(lastArrival, m_lastAnswer)) && isWithin(2min, m_lastAnswer)) {
        const auto before = std::exchange(arrivedBytes, stateOfLine(*m_socket).tcpi_bytes_acked);
        if (arrivedBytes > before) lastArrival = clock.now();
        m_socket->ping();
        turn = clock.now();
        co_await clock.sleep(5s, stop);
    }
    // After standby the network takes a while to come back, and whoever hears of the end connects
    // only once.
    const bool hasSlept = !isWithin(10s, turn);
    if (hasSlept && !m_socket->peerAddress().isLoopback())
        for (int second = 0; second < 30 && !hasWayOut(); ++second) co_await clock.sleep(1s, stop);
    end(localized("The connection timed out"));
}

void WebSocket::end(const QString& errorText)
{
    const OnEnd onEnd = std::exchange(m_onEnd, {});
    if (!onEnd) return;
    m_limit.cancel();
    const bool wasReached = m_wasConnected
        || m_socket->error() == QAbstractSocket::RemoteHostClosedError
        || m_socket->errorString().contains(handshakeMark);
    const bool wasClosed = m_wasClosedByPeer;
    onEnd({wasClosed ? int(m_socket->closeCode()) : 0, withoutKeys(m_socket->closeReason()),
        errorText, wasReached});
}
