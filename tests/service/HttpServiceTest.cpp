#include "base/Clock.h"
#include "base/HttpClient.h"
#include "service/Service.h"
#include "support/RunTask.h"

#include <gtest/gtest.h>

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
