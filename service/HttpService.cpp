#include "HttpService.h"

#include "OwnUserServer.h"

#include "base/Clock.h"
#include "base/JsonText.h"

#include <QHttpServerRequest>
#include <QMetaEnum>

#include <fcntl.h>

namespace {

void writeHead(QTcpSocket& socket, const ServiceReply& reply, bool isChunked)
{
    QByteArray head = "HTTP/1.1 " + QByteArray::number(reply.status)
        + " Reply\r\nContent-Type: " + reply.contentType + "\r\n";
    for (const auto& [name, value] : reply.headers) head += name + ": " + value + "\r\n";
    head += isChunked ? QByteArray("Transfer-Encoding: chunked")
                      : "Content-Length: " + QByteArray::number(reply.body.size());
    socket.write(head + "\r\n\r\n");
}

// A web site can give its own name the address of this computer, and so have the browser take us
// for a part of it. The browser still tells that name. "localhost" isn't ours alone either: another
// user may listen on its other address, ::1.
bool isFromOutside(const QHttpServerRequest& request, quint16 port)
{
    const QByteArray host = request.value("Host").toLower();
    const QByteArray origin = request.value("Origin").toLower();
    const QByteArray end = ":" + QByteArray::number(port);
    return host != "127.0.0.1" + end || (!origin.isEmpty() && origin != "http://" + host);
}

QList<QPair<QByteArray, QByteArray>> listOf(const auto& headers)
{
    if constexpr (requires { headers.toListOfPairs(); }) // since Qt 6.7
        return headers.toListOfPairs();
    else
        return headers;
}

}

// Qt 6.8 tells only a connection's ports, and lets nobody but a verifier refuse a WebSocket.
#if __has_include(<QHttpServerWebSocketUpgradeResponse>)

bool HttpService::handleRequest(const QHttpServerRequest& request, QHttpServerResponder&)
{
    const QList<QTcpSocket*> sockets = findChildren<QTcpSocket*>();
    const auto socket = std::ranges::find_if(sockets, [&request](const QTcpSocket* each) {
        return each->peerPort() == request.remotePort() && each->localPort() == request.localPort();
    });
    return socket != sockets.end() && handleRequest(request, *socket);
}

void HttpService::refuseForeignSockets()
{
    using Answer = QHttpServerWebSocketUpgradeResponse;
    addWebSocketUpgradeVerifier(this, [](const QHttpServerRequest& request) {
        return isFromOutside(request, request.localPort()) ? Answer::deny() : Answer::accept();
    });
}

#else

void HttpService::refuseForeignSockets() { } // handleRequest() does

#endif

QByteArray ServiceRequest::header(const QByteArray& name) const
{
    for (const auto& [key, value] : headers)
        if (key.compare(name, Qt::CaseInsensitive) == 0) return value;
    return {};
}

Json ServiceRequest::json() const
{
    try {
        if (const Json json = parseJson(body); json.is_object()) return json;
    } catch (const JsonError&) {
    }
    return Json::object();
}

QUrlQuery ServiceRequest::form() const
{
    return QUrlQuery(QString::fromUtf8(body).replace('+', ' '));
}

ServiceReply ServiceReply::json(const Json& json, int status)
{
    return {.status = status, .body = jsonText(json)};
}

ServiceReply ServiceReply::html(const QString& page, int status)
{
    return {.status = status,
        .body = page.toUtf8(),
        .contentType = "text/html; charset=utf-8",
        // Another site could hide a page in its own, and have somebody click there unawares.
        .headers = {{"X-Frame-Options", "DENY"}}};
}

ServiceReply ServiceReply::redirect(const QUrl& target)
{
    return {.status = 302,
        .body = target.toEncoded(),
        .contentType = "text/plain",
        .headers = {{"Location", target.toEncoded()}}};
}

ServiceReply ServiceReply::refusal(const QString& error, const char* code, int status)
{
    return json({{"error", toJson(error)}, {"code", code}}, status);
}

HttpService::HttpService()
{
    refuseForeignSockets();
    connect(this, &QAbstractHttpServer::newWebSocketConnection, this, [this] {
        while (auto socket = nextPendingWebSocketConnection()) {
            const auto route = m_socketRoutes.find(socket->requestUrl().path());
            if (route == m_socketRoutes.end())
                socket->close(QWebSocketProtocol::CloseCodePolicyViolated, "No such socket");
            else
                route->second(std::move(socket));
        }
    });
}

HttpService::~HttpService() { m_stop.request_stop(); }

quint16 HttpService::listen(quint16 port)
{
    const auto socket = openListeningSocket(port);
    return socket ? listenOn(*socket) : 0;
}

quint16 HttpService::listenOn(int socket)
{
    auto server = std::make_unique<OwnUserServer>();
    if (!server->setSocketDescriptor(socket)) return 0;
    fcntl(socket, F_SETFD, FD_CLOEXEC); // not for the programs that the service runs
    bind(server.get());
    return server.release()->serverPort(); // it belongs to this object now
}

void HttpService::route(const QByteArray& method, const QString& path, Handler handler)
{
    std::erase_if(
        m_routes, [&](const Route& route) { return route.method == method && route.path == path; });
    m_routes.push_back({method, path, std::move(handler)});
}

void HttpService::route(const QByteArray& method, const QString& path, PlainHandler handler)
{
    route(method, path, [handler](ServiceRequest request, std::stop_token) -> Task<ServiceReply> {
        co_return handler(request);
    });
}

void HttpService::routeSocket(const QString& path, SocketHandler handler)
{
    m_socketRoutes[path] = std::move(handler);
}

bool HttpService::handleRequest(const QHttpServerRequest& request, QTcpSocket* socket)
{
    if (isFromOutside(request, socket->localPort())) {
        const ServiceReply refusal =
            ServiceReply::refusal("This service is not for other web sites", "foreign_site", 403);
        writeHead(*socket, refusal, false);
        socket->write(refusal.body);
        socket->flush(); // Qt 6.8 drops what is left when a connection ends within this call
        socket->disconnectFromHost();
        return false;
    }
    if (request.value("Upgrade").compare("websocket", Qt::CaseInsensitive) == 0)
        return true; // becomes a newWebSocketConnection
    const auto methods = QMetaEnum::fromType<QHttpServerRequest::Method>();
    const ServiceRequest copy{
        .method = QByteArray(methods.valueToKey(int(request.method()))).toUpper(),
        .path = request.url().path(),
        .query = request.query(),
        .headers = listOf(request.headers()),
        .body = request.body()};
    // The answer stops with the service or with the asker.
    static_cast<void>(
        detail::finish([this, copy, socket = QPointer(socket)](
                           std::stop_token stop) { return answer(copy, socket, stop); },
            m_stop.get_token()));
    return true;
}

Task<> HttpService::answer(
    ServiceRequest request, QPointer<QTcpSocket> socket, std::stop_token service)
{
    std::stop_source left;
    const std::stop_callback onServiceEnd(service, [&left] { left.request_stop(); });
    const QObject listener;
    connect(socket, &QTcpSocket::disconnected, &listener, [&left] { left.request_stop(); });
    const std::stop_token stop = left.get_token();

    const auto rule = takeRule(request.path);
    if (rule) {
        SystemClock clock;
        co_await clock.sleep(std::chrono::milliseconds(rule->delayMilliseconds), stop);
    }
    ServiceReply reply = rule && rule->status
        ? ServiceReply{.status = *rule->status, .body = rule->body.toUtf8()}
        : co_await replyTo(std::move(request), stop);
    if (stop.stop_requested() || !socket) co_return;

    if (rule && rule->cutAfterBytes) {
        writeHead(*socket, reply, bool(reply.stream));
        socket->write(reply.body.left(*rule->cutAfterBytes));
        socket->disconnectFromHost();
    } else if (reply.stream) {
        writeHead(*socket, reply, true);
        const auto write = [socket](const QByteArray& data) {
            if (socket && !data.isEmpty())
                socket->write(QByteArray::number(data.size(), 16) + "\r\n" + data + "\r\n");
        };
        co_await reply.stream(write, stop);
        if (socket) socket->write("0\r\n\r\n");
    } else {
        writeHead(*socket, reply, false);
        socket->write(reply.body);
    }
}

Task<ServiceReply> HttpService::replyTo(ServiceRequest request, std::stop_token stop)
{
    const Route* best = nullptr;
    for (const Route& route : m_routes) {
        const bool fits = route.path.endsWith('*') ? request.path.startsWith(route.path.chopped(1))
                                                   : request.path == route.path;
        if (fits && route.method == request.method
            && (!best || route.path.size() > best->path.size()))
            best = &route;
    }
    if (!best) co_return ServiceReply::refusal("No such route", "route_not_found", 404);
    const Handler handler = best->handler;
    try {
        co_return co_await handler(std::move(request), stop);
    } catch (const JsonError& error) {
        co_return ServiceReply::refusal(error.what(), "invalid_request");
    } catch (const std::exception& error) {
        qWarning("A route failed: %s", error.what());
        co_return ServiceReply::refusal("Internal error", "internal", 500);
    }
}

std::optional<ServiceRule> HttpService::takeRule(const QString& path)
{
    const auto found = std::find_if(m_rules.begin(), m_rules.end(),
        [&path](const ServiceRule& rule) { return path.endsWith(rule.path); });
    if (found == m_rules.end()) return std::nullopt;
    const ServiceRule rule = *found;
    if (--found->times <= 0) m_rules.erase(found);
    return rule;
}
