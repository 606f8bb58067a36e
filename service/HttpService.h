#pragma once

#include "service/JsonMembers.h"

#include "base/Task.h"

#include <QAbstractHttpServer>
#include <QPointer>
#include <QTcpSocket>
#include <QUrlQuery>
#include <QWebSocket>

#include <deque>

struct ServiceRequest {
    QByteArray method;
    QString path;
    QUrlQuery query;
    QList<QPair<QByteArray, QByteArray>> headers;
    QByteArray body;

    QByteArray header(const QByteArray& name) const;
    // The body as an object; an empty one when it is anything else.
    Json json() const;
    // The body as a web page's form sends it.
    QUrlQuery form() const;
};

struct ServiceReply {
    int status = 200;
    QByteArray body;
    QByteArray contentType = "application/json";
    std::vector<std::pair<QByteArray, QByteArray>> headers = {};
    // Writes the body piece by piece instead, as long as the asker stays.
    using Write = std::function<void(const QByteArray&)>;
    std::function<Task<>(Write, std::stop_token)> stream = {};

    static ServiceReply json(const Json& json, int status = 200);
    static ServiceReply html(const QString& page, int status = 200);
    static ServiceReply redirect(const QUrl& target);
    // As the program's clients read it: a text, and a code that they act on.
    static ServiceReply refusal(const QString& error, const char* code, int status = 400);
};

// What a test wants to go wrong. Applies to the next `times` requests whose path ends in `path`.
struct ServiceRule {
    QString path;
    int times = 1;
    int delayMilliseconds = 0;
    std::optional<int> status; // answers so without asking the route
    QString body;
    std::optional<int> cutAfterBytes; // breaks the connection in the middle of the body

    static void fields(auto& self, auto&& field)
    {
        field("path", self.path);
        field("times", self.times, IfAbsent::KeepInitial);
        field("delay_ms", self.delayMilliseconds, IfAbsent::KeepInitial);
        field("status", self.status);
        field("body", self.body, IfAbsent::KeepInitial);
        field("cut_after_bytes", self.cutAfterBytes);
    }
};

// An HTTP and WebSocket server on the loopback address with a table of routes. It answers its own
// user's programs and its own pages, not other users, nor other web sites in the user's browser.
class HttpService : public QAbstractHttpServer {
public:
    using Handler = std::function<Task<ServiceReply>(ServiceRequest, std::stop_token)>;
    using PlainHandler = std::function<ServiceReply(const ServiceRequest&)>;
    using SocketHandler = std::function<void(std::unique_ptr<QWebSocket>)>;

    HttpService();
    ~HttpService();

    // 0 lets the system choose. Gives the port, or 0 when it is taken.
    quint16 listen(quint16 port);
    // Takes over a socket that listens already. Gives its port, or 0 when it is none.
    quint16 listenOn(int socket);

    // A path that ends in "*" stands for all that begin so; the longest one wins. A later route
    // takes the place of an earlier one with its path.
    void route(const QByteArray& method, const QString& path, Handler handler);
    void route(const QByteArray& method, const QString& path, PlainHandler handler);
    void routeSocket(const QString& path, SocketHandler handler);
    void addRule(ServiceRule rule) { m_rules.push_back(std::move(rule)); }

private:
    // Each version of Qt knows one of these pairs only.
    bool handleRequest(const QHttpServerRequest& request, QTcpSocket* socket);
    void missingHandler(const QHttpServerRequest&, QTcpSocket*) { }
    bool handleRequest(const QHttpServerRequest& request, QHttpServerResponder&);
    void missingHandler(const QHttpServerRequest&, QHttpServerResponder&) { }

    void refuseForeignSockets();

    struct Route {
        QByteArray method;
        QString path;
        Handler handler;
    };

    Task<> answer(ServiceRequest request, QPointer<QTcpSocket> socket, std::stop_token stop);
    Task<ServiceReply> replyTo(ServiceRequest request, std::stop_token stop);
    std::optional<ServiceRule> takeRule(const QString& path);

    std::vector<Route> m_routes;
    std::map<QString, SocketHandler> m_socketRoutes;
    std::vector<ServiceRule> m_rules;
    std::stop_source m_stop;
};
