#include "base/HttpClient.h"
#include "base/Failure.h"
#include "support/RunTask.h"

#include <QEventLoop>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTimer>

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

// Answers each connection with the given bytes once it has asked, then closes.
class ScriptedServer : public QTcpServer {
public:
    explicit ScriptedServer(QByteArray answer)
    {
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, this, [this, answer] {
            QTcpSocket* socket = nextPendingConnection();
            connect(socket, &QTcpSocket::disconnected, this, [this] { hasLost = true; });
            connect(socket, &QTcpSocket::readyRead, this, [this, socket, answer] {
                asked += socket->readAll();
                if (answer.isEmpty()) return;
                socket->write(answer);
                socket->disconnectFromHost();
            });
        });
    }
    QUrl url() const { return QUrl(QString("http://127.0.0.1:%1/a").arg(serverPort())); }

    QByteArray asked;
    bool hasLost = false;
};

// What a request came to, in words.
QString outcomeOf(QUrl url, std::chrono::milliseconds timeout = 60s, HttpRequest request = {})
{
    request.url = url;
    request.timeout = timeout;
    HttpClient client;
    return runTask([&](std::stop_token stop) -> Task<QString> {
        try {
            const HttpReply reply = co_await client.send(request, stop);
            co_return QString::number(reply.status) + " " + reply.body;
        } catch (const HttpFailure& failure) {
            switch (failure.kind) {
            case HttpFailure::TimedOut:
                co_return "timeout";
            case HttpFailure::NetworkUnavailable:
                co_return "network";
            case HttpFailure::HostUnreachable:
                co_return "host";
            case HttpFailure::Other:
                break;
            }
            co_return "other";
        }
    });
}
QString outcomeOf(QByteArray answer)
{
    const ScriptedServer server(answer);
    // Only silence has to run into the limit, however busy the machine is.
    return outcomeOf(server.url(), answer.isEmpty() ? 100ms : 60s);
}

TEST(HttpClient, TellsStatusesFromFailures)
{
    for (const auto& [answer, outcome] : std::vector<std::pair<const char*, const char*>>{
             {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi", "200 hi"},
             {"HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\ngone", "404 gone"},
             {"HTTP/1.1 401 No\r\nWWW-Authenticate: Bearer\r\nContent-Length: 3\r\n\r\nwho",
                 "401 who"},
             {"HTTP/1.1 401 No\r\nWWW-Authenticate: Basic\r\nContent-Length: 3\r\n\r\nwho",
                 "401 who"},
             {"HTTP/1.1 503 Busy\r\nContent-Length: 0\r\n\r\n", "503 "},
             {"HTTP/1.1 302 Found\r\nLocation: http://127.0.0.1:1/\r\nContent-Length: 0\r\n\r\n",
                 "302 "},
             {"HTTP/1.1 200 OK\r\nContent-Length: 50\r\n\r\nhalf", "network"},
             {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nhalf\r\n", "network"},
             {"garbage", "network"}, {"", "timeout"}})
        EXPECT_EQ(outcomeOf(QByteArray(answer)), outcome) << answer;
    EXPECT_EQ(outcomeOf(QUrl("http://127.0.0.1:1")), "host") << "nobody listens there";
    EXPECT_EQ(outcomeOf(QUrl("nothing://127.0.0.1")), "other");
}

TEST(HttpClient, OnlyWhatCarriesNothingFollowsRedirects)
{
    const HttpRequest plain{.method = "GET"};
    const HttpRequest withToken{.method = "GET", .headers = {{"Authorization", "Bearer a"}}};
    const ScriptedServer there("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi");
    for (const QByteArray& status : {"301", "302", "307", "308"})
        for (const HttpRequest& request : {plain, withToken, HttpRequest()}) {
            const ScriptedServer moved("HTTP/1.1 " + status + " Moved\r\nLocation: "
                + there.url().toEncoded() + "\r\nContent-Length: 5\r\n\r\nmoved");
            const bool isFollowed = request.method == "GET" && request.headers.empty();
            EXPECT_EQ(outcomeOf(moved.url(), 60s, request) == "200 hi", isFollowed)
                << status.data();
        }
    EXPECT_FALSE(there.asked.contains("Bearer") || there.asked.contains("POST"));
    const ScriptedServer toFile("HTTP/1.1 301 Moved\r\nLocation: file:///etc/hostname\r\n\r\n");
    EXPECT_EQ(outcomeOf(toFile.url(), 60s, plain), "other");
    const ScriptedServer silent("");
    const ScriptedServer toSilence("HTTP/1.1 301 Moved\r\nLocation: " + silent.url().toEncoded()
        + "\r\nContent-Length: 0\r\n\r\n");
    EXPECT_EQ(outcomeOf(toSilence.url(), 1s, plain), "timeout");
}

// The time limit is for silence, also where a redirect leads.
TEST(HttpClient, ASlowLineMayTakeLongerThanTheTimeLimit)
{
    QTcpServer slow;
    slow.listen(QHostAddress::LocalHost);
    QObject::connect(&slow, &QTcpServer::newConnection, [&slow] {
        QTcpSocket* const socket = slow.nextPendingConnection();
        QObject::connect(socket, &QTcpSocket::readyRead, [socket] {
            socket->readAll();
            socket->write("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n");
            for (int count = 0; count < 5; ++count)
                QTimer::singleShot(count * 600ms, socket, [socket] { socket->write("x"); });
        });
    });
    const QByteArray there = "http://127.0.0.1:" + QByteArray::number(slow.serverPort()) + "/";
    const ScriptedServer moved(
        "HTTP/1.1 301 Moved\r\nLocation: " + there + "\r\nContent-Length: 0\r\n\r\n");
    EXPECT_EQ(outcomeOf(moved.url(), 2s, {.method = "GET"}), "200 xxxxx");
}

TEST(HttpClient, PeopleAreNotToldTheNetworksOwnWords)
{
    const HttpFailure failure("Connection refused", HttpFailure::HostUnreachable);
    EXPECT_EQ(failureText(failure),
        "Quillfern can't reach its service. Check your connection and try again.");
    EXPECT_EQ(loggedFailureText(failure), failureText(failure) + " (Connection refused)");
    EXPECT_EQ(failureText(LostConnection()), "The connection was lost.");
    EXPECT_EQ(loggedFailureText(LostConnection()), "The connection was lost.");
    const std::runtime_error refusal(std::string(100'000, 'x')); // the request with its picture
    EXPECT_EQ(loggedFailureText(refusal).size(), 500);
}

// The server may have begun to work on it, and a second time costs the user a second time.
TEST(HttpClient, ARequestGoesOutOnceWhenTheConnectionIsLost)
{
    for (const QByteArray& method : {"POST", "PUT", "DELETE"})
        for (const QByteArray& body :
            {QByteArray(), QByteArray("plan"), QByteArray(300'000, 'x')}) {
            int open = 0;
            QByteArray asked; // Qt 6.8 opens a second connection, and then sends nothing there
            QTcpServer server;
            server.listen(QHostAddress::LocalHost);
            QObject::connect(&server, &QTcpServer::newConnection, [&] {
                ++open;
                QTcpSocket* const socket = server.nextPendingConnection();
                QObject::connect(socket, &QTcpSocket::disconnected, [&open] { --open; });
                QObject::connect(socket, &QTcpSocket::readyRead, [&asked, &body, socket] {
                    asked += socket->readAll();
                    if (asked.contains("\r\n\r\n") && asked.endsWith(body)) socket->close();
                });
            });
            auto client = std::make_unique<HttpClient>();
            const QUrl url(QString("http://127.0.0.1:%1/").arg(server.serverPort()));
            const auto kind = runTask([&](std::stop_token stop) -> Task<std::optional<int>> {
                try {
                    co_await client->send({.method = method, .url = url, .body = body}, stop);
                } catch (const HttpFailure& failure) {
                    co_return failure.kind;
                }
                co_return std::nullopt;
            });
            EXPECT_EQ(kind, HttpFailure::NetworkUnavailable) << method.data() << body.size();
            client.reset();
            EXPECT_TRUE(waitUntil([&] { return open == 0; }));
            EXPECT_EQ(asked.count(method + " / HTTP/1.1"), 1);
        }
}

// As after the computer has slept: each connection that was kept breaks when it is used.
TEST(HttpClient, WhatMayGoTwiceOutlastsDeadConnections)
{
    struct Case {
        HttpRequest request;
        bool areNewOnesLost;
        QString outcome;
        int askings;
    };
    const QString lost = "The connection was lost.";
    for (Case c : {Case{{.method = "GET"}, false, "hi", 2}, {{.mayGoTwice = true}, false, "hi", 2},
             {{.method = "GET", .headers = {{"Accept", "*/*"}}}, true, lost, 2},
             {{}, false, lost, 1}}) {
        std::vector<QTcpSocket*> kept;
        int askings = 0;
        QTcpServer server;
        server.listen(QHostAddress::LocalHost);
        QObject::connect(&server, &QTcpServer::newConnection, [&] {
            QTcpSocket* const socket = server.nextPendingConnection();
            QObject::connect(socket, &QTcpSocket::readyRead, [&, socket] {
                if (!socket->readAll().endsWith("\r\n\r\n")) return;
                const QByteArray hi = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi";
                if (kept.size() < 3) {
                    kept.push_back(socket);
                    if (kept.size() == 3)
                        for (QTcpSocket* each : kept) each->write(hi);
                    return;
                }
                ++askings;
                if (c.areNewOnesLost || std::ranges::count(kept, socket)) return socket->abort();
                socket->write(hi);
            });
        });
        HttpClient client;
        c.request.url = QUrl(QString("http://127.0.0.1:%1/").arg(server.serverPort()));
        for (int count = 0; count < 3; ++count)
            static_cast<void>(client.send({.url = c.request.url}, {}));
        ASSERT_TRUE(waitUntil([&] { return client.openRequests() == 0; }));

        const QString outcome = runTask([&](std::stop_token stop) -> Task<QString> {
            try {
                co_return (co_await client.send(c.request, stop)).body;
            } catch (const HttpFailure& failure) {
                co_return failure.what();
            }
        });
        EXPECT_EQ(outcome, c.outcome) << c.request.method.data();
        EXPECT_EQ(askings, c.askings) << c.request.method.data();
    }
}

TEST(HttpClient, StopAbortsTheRequest)
{
    const ScriptedServer server("");
    HttpClient client;
    TaskSlot slot;
    slot.start(
        [&](std::stop_token stop) -> Task<> { co_await client.send({.url = server.url()}, stop); });
    ASSERT_TRUE(waitUntil([&] { return !server.asked.isEmpty(); }));
    slot.cancel();
    EXPECT_TRUE(waitUntil([&] { return server.hasLost; }));
}

TEST(HttpClient, StreamsTheBodyAndMayBeStoppedByIt)
{
    const ScriptedServer server("HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\n\r\none two");
    HttpClient client;
    QByteArray seen;
    QEventLoop loop;
    auto slot = std::make_unique<TaskSlot>();
    slot->start([&](std::stop_token stop) -> Task<> {
        co_await client.stream(
            {.url = server.url()},
            [](const HttpReply& head) { return head.contentType == "text/plain"; },
            [&](const QByteArray& data) {
                seen += data;
                slot.reset();
                loop.quit();
                return true;
            },
            stop);
        ADD_FAILURE() << "the stopped job went on";
    });
    loop.exec();
    EXPECT_TRUE(QByteArray("one two").startsWith(seen));
    EXPECT_FALSE(seen.isEmpty());
}

}
