#pragma once

#include "base/HttpClient.h"
#include "service/Service.h"

#include <QScopeGuard>

// The whole service behind a gate, which sees every request and can keep the replies back.
class ServiceGate {
public:
    ServiceGate()
    {
        m_server.route("POST", "/*",
            [this](ServiceRequest request, std::stop_token stop) { return pass(request, stop); });
    }

    ~ServiceGate() { m_stop.request_stop(); }

    // For the program's clients
    const QUrl& address() const { return m_address; }
    // Past the gate, for sockets
    const QUrl& serviceAddress() const { return m_serviceAddress; }
    Json signIn(const QString& email) { return m_service.signIn().newSession(email); }

    struct Request {
        QString route; // such as "projects/list"
        QString token;
        QString body;
    };
    std::vector<Request> requests;

    enum class Network {
        Up,
        Down, // no request arrives
        LosesReplies
    };
    Network network = Network::Up;
    std::optional<ServiceReply> gatewayReply; // to all, in the service's place
    void addRule(ServiceRule rule) { m_server.addRule(std::move(rule)); }

    // Replies of this route wait for release(). "" stands for every route.
    std::optional<QString> heldRoute;
    int heldReplies = 0;
    int openRequests = 0;
    void release()
    {
        heldRoute = std::nullopt;
        std::exchange(m_released, {}).resolve(true);
    }
    // Answers with these before it asks the service.
    std::map<QString, int> refusedRoutes;
    std::map<QString, QByteArray> answeredRoutes;
    std::map<QString, std::function<Json(const Json& request)>> answers;

private:
    Task<ServiceReply> pass(ServiceRequest request, std::stop_token stop)
    {
        ++openRequests;
        const auto end = qScopeGuard([this] { --openRequests; });
        const QString route = request.path.section('/', -2);
        if (network == Network::Down) co_return ServiceReply{.status = 503};
        const QByteArray authorization = request.header("Authorization");
        requests.push_back(
            {route, QString::fromUtf8(authorization.mid(7)), QString::fromUtf8(request.body)});
        if (gatewayReply) co_return *gatewayReply;
        if (const auto refused = refusedRoutes.find(route); refused != refusedRoutes.end())
            co_return ServiceReply{.status = refused->second};
        if (const auto answer = answers.find(route); answer != answers.end())
            answeredRoutes[route] =
                QByteArray::fromStdString(answer->second(Json::parse(request.body)).dump());
        if (const auto answered = answeredRoutes.find(route); answered != answeredRoutes.end()) {
            const ServiceReply reply{.status = 200, .body = answered->second};
            co_await hold(route, stop);
            co_return reply;
        }
        // What has arrived is done, whether its asker stays or not.
        const HttpReply reply = co_await m_http.send(
            {.url = QUrl(
                 m_serviceAddress.toString() + request.path + "?" + request.query.toString()),
                .headers = {{"Authorization", authorization}, {"Content-Type", "application/json"}},
                .body = request.body},
            m_stop.get_token());
        if (network == Network::LosesReplies) co_return ServiceReply{.status = 504};
        co_await hold(route, stop);
        co_return ServiceReply{.status = reply.status, .body = reply.body};
    }
    Task<> hold(QString route, std::stop_token stop)
    {
        if (!heldRoute || (!heldRoute->isEmpty() && *heldRoute != route)) co_return;
        ++heldReplies;
        const auto released = m_released;
        co_await released.result(stop);
        --heldReplies;
    }

    Service m_service{":memory:"};
    const QUrl m_serviceAddress{QString("http://127.0.0.1:%1").arg(m_service.listen(0))};
    HttpClient m_http;
    Promise<bool> m_released;
    std::stop_source m_stop;
    HttpService m_server;
    const QUrl m_address{QString("http://127.0.0.1:%1").arg(m_server.listen(0))};
};
