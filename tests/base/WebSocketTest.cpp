#include "base/WebSocket.h"
#include "support/RunTask.h"

#include <QNetworkProxy>
#include <QProcess>
#include <QTcpServer>
#include <QTcpSocket>
#include <QWebSocketServer>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sched.h>

using namespace std::chrono_literals;

namespace {

// Gives each connection to the test.
class Peer : public QWebSocketServer {
public:
    explicit Peer(const QHostAddress& address = QHostAddress::LocalHost)
        : QWebSocketServer("peer", NonSecureMode)
    {
        listen(address);
        connect(this, &QWebSocketServer::newConnection, this, [this] {
            socket.reset(nextPendingConnection());
            connect(socket.get(), &QWebSocket::textMessageReceived, this,
                [this](const QString& text) { received += text; });
            connect(socket.get(), &QWebSocket::disconnected, this,
                [this] { closeCode = int(socket->closeCode()); });
            onConnection(*socket);
        });
    }

    std::function<void(QWebSocket&)> onConnection = [](QWebSocket&) { };
    std::unique_ptr<QWebSocket> socket;
    QStringList received;
    int closeCode = 0;
};

struct Heard {
    std::vector<QByteArray> messages;
    std::optional<WebSocket::End> end;

    std::unique_ptr<WebSocket> connectTo(const QUrl& url, Clock& clock)
    {
        return std::make_unique<WebSocket>(
            WebSocket::Request{url, {{"X-Name", "value"}}}, clock,
            [this](const QByteArray& message) { messages.push_back(message); },
            [this](const WebSocket::End& told) { end = told; });
    }
};

TEST(WebSocket, CarriesMessagesBothWaysFromTheStart)
{
    Peer peer;
    peer.onConnection = [](QWebSocket& socket) {
        socket.sendTextMessage("täxt");
        socket.sendBinaryMessage("bytes");
    };
    SystemClock clock;
    Heard heard;
    auto socket = heard.connectTo(peer.serverUrl(), clock);
    socket->send("one"); // not connected yet
    socket->send("two");
    ASSERT_TRUE(waitUntil([&] { return peer.received.size() == 2 && heard.messages.size() == 2; }));
    EXPECT_EQ(peer.received, QStringList({"one", "two"}));
    EXPECT_EQ(heard.messages, std::vector<QByteArray>({"täxt", "bytes"}));
    EXPECT_EQ(peer.socket->request().rawHeader("X-Name"), "value");

    socket->send("last");
    socket.reset();
    ASSERT_TRUE(waitUntil([&] { return peer.closeCode != 0; }));
    EXPECT_EQ(peer.closeCode, 1001);
    EXPECT_EQ(peer.received.back(), "last");
    EXPECT_FALSE(heard.end);
}

TEST(WebSocket, TellsHowAConnectionEnded)
{
    QTcpServer refusing;
    refusing.listen(QHostAddress::LocalHost);
    QObject::connect(&refusing, &QTcpServer::newConnection, &refusing, [&refusing] {
        QTcpSocket* const socket = refusing.nextPendingConnection();
        QObject::connect(socket, &QTcpSocket::readyRead, socket,
            [socket] { socket->write("HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n"); });
    });
    Peer closing;
    closing.onConnection = [](QWebSocket& socket) {
        socket.sendTextMessage("bye");
        socket.close(QWebSocketProtocol::CloseCodePolicyViolated, "no api_key:secret");
    };
    Peer breaking;
    breaking.onConnection = [](QWebSocket& socket) { socket.abort(); };
    Peer gone;
    const QUrl nobody = gone.serverUrl();
    gone.close();

    struct Case {
        QUrl url;
        int closeCode;
        const char* reason;
        const char* errorText;
        bool wasReached = true;
    };
    const QUrl refusal("ws://127.0.0.1:" + QString::number(refusing.serverPort()) + "/?key=secret");
    for (const Case& expected :
        {Case{closing.serverUrl(), 1008, "no api_key", "The connection was closed"},
            Case{breaking.serverUrl(), 0, "", "The connection was closed"},
            Case{refusal, 0, "", "Unhandled http status code: 403 (Forbidden)"},
            Case{nobody, 0, "", "Connection refused", false}}) {
        SystemClock clock;
        Heard heard;
        const auto socket = heard.connectTo(expected.url, clock);
        ASSERT_TRUE(waitUntil([&] { return heard.end.has_value(); }));
        EXPECT_EQ(heard.end->closeCode, expected.closeCode);
        EXPECT_EQ(heard.end->closeReason, expected.reason);
        EXPECT_EQ(heard.end->errorText.toStdString(), expected.errorText);
        EXPECT_EQ(heard.end->wasReached, expected.wasReached);
        socket->send("too late");
    }
}

TEST(WebSocket, WaitsAMinuteForTheHandshake)
{
    QTcpServer silent;
    silent.listen(QHostAddress::LocalHost);
    ManualClock clock(QDateTime::fromSecsSinceEpoch(0));
    Heard heard;
    const auto socket =
        heard.connectTo(QUrl("ws://127.0.0.1:" + QString::number(silent.serverPort())), clock);
    clock.advance(59s);
    EXPECT_FALSE(heard.end);
    clock.advance(1s);
    ASSERT_TRUE(heard.end);
    EXPECT_EQ(heard.end->errorText, "The connection timed out");
}

struct ClockInStandby : ManualClock {
    using ManualClock::ManualClock;
    QDateTime now() const override { return ManualClock::now().addDuration(slept); }
    std::chrono::minutes slept{0};
};

TEST(WebSocket, NoticesAtOnceThatTheComputerHasSlept)
{
    ClockInStandby clock(QDateTime::fromSecsSinceEpoch(0));
    Peer peer;
    Heard heard;
    const auto socket = heard.connectTo(peer.serverUrl(), clock);
    ASSERT_TRUE(waitUntil([&] { return peer.socket != nullptr; }));
    int answers = 0;
    QObject::connect(peer.socket.get(), &QWebSocket::pong, [&] { ++answers; });
    for (int seconds = 0; seconds < 60; seconds += 5) {
        clock.advance(5s);
        for (const int turn : {1, 2}) { // it has answered the other side's, too, by the second one
            const int before = answers;
            peer.socket->ping();
            ASSERT_TRUE(waitUntil([&] { return answers > before; })) << turn;
        }
    }
    EXPECT_FALSE(heard.end);
    clock.slept = 10min;
    clock.advance(5s);
    ASSERT_TRUE(heard.end);
    EXPECT_EQ(heard.end->errorText, "The connection timed out");
    EXPECT_TRUE(heard.end->wasReached);
}

// Puts the main thread, and what it starts, into a network without any route.
struct OwnNetwork {
    OwnNetwork()
    {
        if (!isMade) return;
        ip("link set lo up");
        ip("address add 10.1.1.1 dev lo");
    }
    ~OwnNetwork()
    {
        if (isMade) EXPECT_EQ(setns(before, CLONE_NEWNET), 0);
        close(before);
    }
    static void ip(const QString& command)
    {
        EXPECT_EQ(QProcess::execute("ip", command.split(' ')), 0);
    }

    const int before = open("/proc/thread-self/ns/net", O_RDONLY);
    const bool isMade = unshare(CLONE_NEWNET) == 0; // not for everybody
};

TEST(WebSocket, GivesTheNetworkTimeToComeBackAfterStandby)
{
    const OwnNetwork network;
    if (!network.isMade) GTEST_SKIP() << "only root can make a network";
    for (const bool comesBack : {false, true}) {
        ClockInStandby clock(QDateTime::fromSecsSinceEpoch(0));
        Peer peer(QHostAddress("10.1.1.1"));
        Heard heard;
        const auto socket = heard.connectTo(peer.serverUrl(), clock);
        ASSERT_TRUE(waitUntil([&] { return peer.socket != nullptr; }));
        socket->send("connected"); // the peer accepts before this side is
        ASSERT_TRUE(waitUntil([&] { return !peer.received.isEmpty(); }));
        clock.advance(1s);
        clock.slept = 10min;
        clock.advance(5s);
        clock.advance(25s);
        EXPECT_FALSE(heard.end);
        if (comesBack) OwnNetwork::ip("route add default dev lo");
        clock.advance(comesBack ? 1s : 5s);
        EXPECT_TRUE(heard.end);
    }
}

// Reads only when the test does, and answers nothing by itself, pings neither.
struct SilentPeer : QTcpServer {
    SilentPeer() { listen(QHostAddress::LocalHost); }
    QUrl url() const { return "ws://127.0.0.1:" + QString::number(serverPort()); }

    void acceptSocket()
    {
        ASSERT_TRUE(waitUntil([this] { return hasPendingConnections(); }));
        line = nextPendingConnection();
        line->setReadBufferSize(100'000);
        ASSERT_TRUE(waitUntil([this] { return line->peek(10'000).endsWith("\r\n\r\n"); }));
        const QByteArray request = line->readAll();
        const QByteArray keyName = "Sec-WebSocket-Key: ";
        const qsizetype key = request.indexOf(keyName) + keyName.size();
        line->write("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
                    "Connection: Upgrade\r\nSec-WebSocket-Accept: "
            + QCryptographicHash::hash(
                request.mid(key, 24) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11",
                QCryptographicHash::Sha1)
                .toBase64()
            + "\r\n\r\n");
    }
    // Its kernel tells that a ping has arrived, which would else take a moment.
    void receivePing()
    {
        ASSERT_TRUE(waitUntil([this] { return line->bytesAvailable() > 0; }));
        line->readAll();
        const int atOnce = 1;
        setsockopt(
            int(line->socketDescriptor()), IPPROTO_TCP, TCP_QUICKACK, &atOnce, sizeof atOnce);
    }

    QTcpSocket* line = nullptr;
};

TEST(WebSocket, TellsWhatHasNotLeftThisComputer)
{
    SilentPeer peer;
    SystemClock clock;
    Heard heard;
    const auto socket = heard.connectTo(peer.url(), clock);
    peer.acceptSocket();
    socket->send(QByteArray(2'000'000, 'x'));
    for (int turn = 0; turn < 100; ++turn) QCoreApplication::processEvents(); // Qt passes it on
    EXPECT_GT(socket->unsentBytes(), 500'000);
    EXPECT_TRUE(waitUntil([&] { return peer.line->readAll(), socket->unsentBytes() == 0; }));
}

TEST(WebSocket, TellsASlowLineFromADeadOne)
{
    SilentPeer peer;
    ManualClock clock(QDateTime::fromSecsSinceEpoch(0));
    Heard heard;
    const auto socket = heard.connectTo(peer.url(), clock);
    peer.acceptSocket();

    for (int frame = 0; frame < 50; ++frame) socket->send(QByteArray(1'000'000, 'x'));
    for (int seconds = 0; seconds < 60; seconds += 5) {
        qsizetype expected = 2'000'000;
        ASSERT_TRUE(waitUntil([&] { return (expected -= peer.line->read(expected).size()) == 0; }));
        clock.advance(5s);
    }
    EXPECT_FALSE(heard.end);
    clock.advance(15s);
    EXPECT_FALSE(heard.end);
    clock.advance(10s);
    EXPECT_TRUE(heard.end);
}

TEST(WebSocket, WaitsTwoMinutesForAnAnswerWhileItsPingsArrive)
{
    SilentPeer peer;
    ManualClock clock(QDateTime::fromSecsSinceEpoch(0));
    Heard heard;
    const auto socket = heard.connectTo(peer.url(), clock);
    peer.acceptSocket();
    const auto pass = [&](int seconds) {
        for (; seconds > 0 && !heard.end; seconds -= 5) {
            peer.receivePing();
            clock.advance(5s);
        }
    };
    pass(110);
    EXPECT_FALSE(heard.end);
    peer.line->write("\x81\x02hi"); // a text of two bytes
    ASSERT_TRUE(waitUntil([&] { return !heard.messages.empty(); }));
    pass(110);
    EXPECT_FALSE(heard.end);
    pass(15);
    EXPECT_TRUE(heard.end);
}

// Leads every connection to the same place, as far as it is asked for: like a desktop's settings,
// it is there for web addresses only.
class Proxy : public QTcpServer {
public:
    Proxy(QNetworkProxy::ProxyType type, quint16 target)
    {
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, this, [this, target] {
            QTcpSocket* const client = nextPendingConnection();
            auto* const server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, target);
            connect(client, &QTcpSocket::readyRead, this, [this, client, server] {
                const QByteArray words = client->readAll();
                const int atOnce = 1; // is told that they have arrived
                setsockopt(int(client->socketDescriptor()), IPPROTO_TCP, TCP_QUICKACK, &atOnce,
                    sizeof atOnce);
                ++arrivals;
                if (words.startsWith("CONNECT "))
                    client->write("HTTP/1.1 200 OK\r\n\r\n");
                else if (words.startsWith(QByteArray("\x05\x01\x00\x03", 4)))
                    client->write(QByteArray("\x05\x00\x00\x01\0\0\0\0\0\0", 10));
                else if (words.startsWith('\x05'))
                    client->write(QByteArray("\x05\x00", 2));
                else
                    server->write(words);
            });
            connect(server, &QTcpSocket::readyRead, client,
                [client, server] { client->write(server->readAll()); });
        });
        struct Settings : QNetworkProxyFactory {
            explicit Settings(const QNetworkProxy& proxy) : m_proxy(proxy) { }
            QList<QNetworkProxy> queryProxy(const QNetworkProxyQuery& query) override
            {
                const bool isWeb = query.queryType() == QNetworkProxyQuery::UrlRequest
                    && query.url().scheme().startsWith("http");
                return {isWeb ? m_proxy : QNetworkProxy(QNetworkProxy::NoProxy)};
            }
            const QNetworkProxy m_proxy;
        };
        QNetworkProxyFactory::setApplicationProxyFactory(
            new Settings(QNetworkProxy(type, "127.0.0.1", serverPort())));
    }
    ~Proxy() override { QNetworkProxyFactory::setUseSystemConfiguration(true); }

    int arrivals = 0;
};

TEST(WebSocket, GoesThroughTheProxyOfWebAddresses)
{
    for (const auto type : {QNetworkProxy::HttpProxy, QNetworkProxy::Socks5Proxy}) {
        SilentPeer peer;
        Proxy proxy(type, peer.serverPort());
        ManualClock clock(QDateTime::fromSecsSinceEpoch(0));
        Heard heard;
        const auto socket = heard.connectTo(QUrl("ws://quillfern.example/live"), clock);
        peer.acceptSocket();
        ASSERT_TRUE(peer.line) << type;
        peer.line->write("\x81\x02hi"); // a text of two bytes
        ASSERT_TRUE(waitUntil([&] { return !heard.messages.empty(); }));
        // Its pings arrive, which the line tells that lies within the others.
        for (int seconds = 0; seconds < 60; seconds += 5) {
            ASSERT_TRUE(waitUntil([&] { return std::exchange(proxy.arrivals, 0) > 0; }));
            clock.advance(5s);
        }
        EXPECT_FALSE(heard.end) << type;
        ASSERT_TRUE(waitUntil([&] { return std::exchange(proxy.arrivals, 0) > 0; }));

        Peer own; // what is on this computer needs no proxy
        Heard here;
        const auto direct = here.connectTo(own.serverUrl(), clock);
        EXPECT_TRUE(waitUntil([&] { return own.socket != nullptr; }));
        EXPECT_EQ(proxy.arrivals, 0);
    }
}

TEST(WebSocket, MayBeDestroyedByItsHandlers)
{
    Peer peer;
    peer.onConnection = [](QWebSocket& socket) {
        socket.sendTextMessage("one");
        socket.sendTextMessage("two");
    };
    SystemClock clock;
    std::unique_ptr<WebSocket> socket;
    int messages = 0;
    const auto hangUp = [&](const auto&) {
        ++messages;
        socket.reset();
    };
    socket = std::make_unique<WebSocket>(
        WebSocket::Request{peer.serverUrl(), {}}, clock, hangUp, hangUp);
    ASSERT_TRUE(waitUntil([&] { return peer.closeCode != 0; }));
    EXPECT_EQ(messages, 1);

    peer.close();
    socket = std::make_unique<WebSocket>(
        WebSocket::Request{QUrl("ws://127.0.0.1:1"), {}}, clock, hangUp, hangUp);
    EXPECT_TRUE(waitUntil([&] { return !socket; }));
}

}
