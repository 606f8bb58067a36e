#include "base/Clock.h"
#include "base/HttpClient.h"
#include "service/Service.h"
#include "support/RunTask.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

class ServiceTest : public testing::Test {
protected:
    HttpReply ask(const QString& path, QByteArray body = {})
    {
        return runTask(
            [&](std::stop_token stop) { return client.send(request(path, body), stop); });
    }
    HttpRequest request(const QString& path, QByteArray body = {}) const
    {
        return {.url = QUrl(QString("http://127.0.0.1:%1%2").arg(port).arg(path)),
            .headers = {{"Content-Type", "application/json"}},
            .body = body};
    }

    Service service{":memory:"};
    quint16 port = service.listen(0);
    HttpClient client;
};

TEST_F(ServiceTest, AnswersByTheMostExactRoute)
{
    const auto named = [](QByteArray name) {
        return [name](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
            co_return ServiceReply{.body = name + request.body};
        };
    };
    service.http().route("POST", "/api/*", named("any "));
    service.http().route("POST", "/api/list", named("list "));
    EXPECT_EQ(ask("/api/list", "1").body, "list 1");
    EXPECT_EQ(ask("/api/list/all", "2").body, "any 2");
    EXPECT_EQ(ask("/other").status, 404);
}

TEST_F(ServiceTest, WrongRecordsAreTheAskersFault)
{
    service.http().route(
        "POST", "/rule", [](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
            fromJson<ServiceRule>(request.json());
            co_return ServiceReply{};
        });
    const HttpReply reply = ask("/rule", "{}");
    EXPECT_EQ(reply.status, 400);
    EXPECT_TRUE(reply.body.contains("path: missing")) << reply.body.data();
}

TEST_F(ServiceTest, RulesRefuseAndCutTheNextReplyOnly)
{
    service.http().route(
        "POST", "/data", [](ServiceRequest, std::stop_token) -> Task<ServiceReply> {
            co_return ServiceReply{.body = "whole"};
        });
    service.http().addRule({.path = "data", .status = 503, .body = "busy"});
    service.http().addRule({.path = "data", .cutAfterBytes = 2});
    const HttpReply refused = ask("/data");
    EXPECT_EQ(refused.status, 503);
    EXPECT_EQ(refused.body, "busy");
    EXPECT_THROW(ask("/data"), HttpFailure);
    EXPECT_EQ(ask("/data").body, "whole");
}

TEST_F(ServiceTest, StreamEndsWhenTheAskerLeaves)
{
    bool hasEnded = false;
    service.http().route(
        "POST", "/events", [&](ServiceRequest, std::stop_token) -> Task<ServiceReply> {
            co_return ServiceReply{
                .stream = [&](ServiceReply::Write write, std::stop_token stop) -> Task<> {
                    const auto end = qScopeGuard([&] { hasEnded = true; });
                    SystemClock clock;
                    for (;;) {
                        write("tick");
                        co_await clock.sleep(1ms, stop);
                    }
                }};
        });
    QByteArray seen;
    TaskSlot slot;
    slot.start([&](std::stop_token stop) -> Task<> {
        co_await client.stream(
            request("/events"), [](const HttpReply&) { return true; },
            [&](const QByteArray& data) {
                seen += data;
                return true;
            },
            stop);
    });
    EXPECT_TRUE(waitUntil([&] { return seen.startsWith("ticktick"); }));
    slot.cancel();
    EXPECT_TRUE(waitUntil([&] { return hasEnded; }));
}

TEST_F(ServiceTest, SocketsReachTheirRoute)
{
    service.http().routeSocket("/echo", [this](std::unique_ptr<QWebSocket> socket) {
        QWebSocket* const echo = socket.release();
        echo->setParent(&service.http());
        QObject::connect(
            echo, &QWebSocket::textMessageReceived, echo, &QWebSocket::sendTextMessage);
    });
    QWebSocket socket;
    QString heard;
    QObject::connect(&socket, &QWebSocket::connected, [&] { socket.sendTextMessage("hello"); });
    QObject::connect(
        &socket, &QWebSocket::textMessageReceived, [&](const QString& text) { heard = text; });
    socket.open(QUrl(QString("ws://127.0.0.1:%1/echo").arg(port)));
    EXPECT_TRUE(waitUntil([&] { return heard == "hello"; }));
}

// A web site's name can lead to this computer, and every user reaches the port.
TEST_F(ServiceTest, AnswersNoOtherSiteAndNoOtherUser)
{
    const QByteArray own = "127.0.0.1:" + QByteArray::number(port);
    const QByteArray local = "localhost:" + QByteArray::number(port);
    const auto answerTo = [&](QByteArray headers) {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, port);
        socket.write("GET /auth/v1/authorize HTTP/1.1\r\n" + headers + "\r\n");
        QByteArray answer;
        EXPECT_TRUE(waitUntil([&] {
            answer += socket.readAll();
            return answer.contains("\r\n\r\n") || socket.state() == QTcpSocket::UnconnectedState;
        }));
        EXPECT_EQ(answer.startsWith("HTTP/1.1 200"), answer.contains("X-Frame-Options: DENY"));
        return answer.mid(9, 3);
    };
    const QByteArray upgrade = "Upgrade: websocket\r\nConnection: Upgrade\r\n"
                               "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: "
                               "dGhlIHNhbXBsZSBub25jZQ==\r\n";
    for (const auto& [headers, status] : std::vector<std::pair<QByteArray, QByteArray>>{
             {"Host: " + own + "\r\n", "200"}, {"Host: " + local + "\r\n", "403"},
             {"Host: " + own + "\r\nOrigin: http://" + own + "\r\n", "200"},
             {"Host: " + own + "\r\n" + upgrade, "101"}, {"", "403"},
             {"Host: evil.example:" + QByteArray::number(port) + "\r\n", "403"},
             {"Host: 127.0.0.1\r\n", "403"},
             {"Host: " + own + "\r\nOrigin: http://evil.example\r\n", "403"},
             {"Host: " + own + "\r\nOrigin: null\r\n", "403"},
             {"Host: " + own + "\r\nOrigin: http://evil.example\r\n" + upgrade, "403"}})
        EXPECT_EQ(answerTo(headers), status) << headers.data();

    if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
    for (const int family : {AF_INET, AF_INET6}) {
        for (const uid_t user : {0, 65534}) {
            ASSERT_EQ(seteuid(user), 0); // a socket belongs to whoever makes it
            const int socket = ::socket(family, SOCK_STREAM, 0);
            ASSERT_EQ(seteuid(0), 0);
            sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port)};
            address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
            sockaddr_in6 mapped{.sin6_family = AF_INET6, .sin6_port = htons(port)};
            inet_pton(AF_INET6, "::ffff:127.0.0.1", &mapped.sin6_addr);
            const bool isMapped = family == AF_INET6;
            ASSERT_EQ(::connect(socket,
                          isMapped ? reinterpret_cast<sockaddr*>(&mapped)
                                   : reinterpret_cast<sockaddr*>(&address),
                          isMapped ? sizeof mapped : sizeof address),
                0);
            QTcpSocket client;
            client.setSocketDescriptor(socket);
            client.write("GET / HTTP/1.1\r\nHost: " + own + "\r\n\r\n");
            QByteArray answer;
            EXPECT_TRUE(waitUntil([&] {
                answer += client.readAll();
                return !answer.isEmpty() || client.state() == QTcpSocket::UnconnectedState;
            }));
            EXPECT_EQ(answer.startsWith("HTTP/1.1 200"), user == 0) << isMapped;
        }
    }
}

TEST(Store, IsItsUsersAlone)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("service.sqlite");
    for (int start = 0; start < 2; ++start) {
        const Store store(path);
        const QFileInfoList files = QDir(folder.path()).entryInfoList(QDir::Files);
        EXPECT_EQ(files.size(), 3);
        for (const QFileInfo& file : files) {
            EXPECT_EQ(file.permissions() & QFile::Permissions(0x00ff), QFile::Permissions())
                << qPrintable(file.fileName());
            // as an earlier version left them
            QFile::setPermissions(file.filePath(), file.permissions() | QFile::ReadOther);
        }
    }
}

TEST(Store, KeepsEachAccountsDocumentsInTheirOrder)
{
    Store store(":memory:");
    store.put("ada", "notes", "1", {{"text", "first"}});
    store.put("ada", "notes", "2", {{"text", "second"}});
    store.put("ada", "notes", "1", {{"text", "first, better"}});
    store.put("bob", "notes", "1", {{"text", "'); DROP TABLE documents; --"}});
    EXPECT_EQ(
        Json(store.list("ada", "notes")).dump(), R"([{"text":"first, better"},{"text":"second"}])");
    EXPECT_THROW(store.together([&] {
        store.clear("ada", "notes");
        throw std::runtime_error("no");
    }),
        std::runtime_error);
    EXPECT_EQ(store.list("ada", "notes").size(), 2u);
    EXPECT_TRUE(store.remove("ada", "notes", "1"));
    EXPECT_FALSE(store.remove("ada", "notes", "1"));
    store.clearAccount("ada");
    EXPECT_TRUE(store.list("ada", "notes").empty());
    EXPECT_EQ(store.get("bob", "notes", "1")->at("text"), "'); DROP TABLE documents; --");
}

}
