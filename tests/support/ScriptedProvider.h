#pragma once

#include "base/JsonText.h"
#include "live/providers/LiveProviders.h"
#include "service/HttpService.h"
#include "support/SentMessages.h"

// Both providers and the program's own service in one: hands out credentials, keeps what a client
// sends and sends what the test says.
class ScriptedProvider {
public:
    ScriptedProvider()
    {
        server.route("POST", "/*", [this](ServiceRequest request, std::stop_token stop) {
            return answer(std::move(request), stop);
        });
        const auto accept = [this](std::unique_ptr<QWebSocket> opened) {
            ++openSockets;
            QObject::connect(
                opened.get(), &QWebSocket::disconnected, &server, [this] { --openSockets; });
            QObject::connect(opened.get(), &QWebSocket::textMessageReceived, &server,
                [this, path = opened->requestUrl().path()](const QString& text) {
                    received.push_back(parseJson(text.toUtf8()));
                    keepSentMessage(path, received.back());
                });
            sockets.push_back(std::move(opened));
        };
        server.routeSocket("/ws/google.ai.generativelanguage.v1alpha.GenerativeService."
                           "BidiGenerateContentConstrained",
            accept);
        server.routeSocket("/v1/realtime", accept);
    }

    void say(const Json& message) { sockets.back()->sendTextMessage(jsonText(message)); }
    // Any message, whichever provider the client speaks to.
    void confirmSetup() { say({{"setupComplete", Json::object()}, {"type", "session.updated"}}); }

    Task<ServiceReply> answer(ServiceRequest request, std::stop_token stop)
    {
        requests.push_back(request);
        keepSentMessage(request.path, request.json());
        ++openRequests;
        struct End {
            int& count;
            ~End() { --count; }
        } const end{openRequests};
        if (holdsReplies) co_await heldReplies.result(stop);
        co_return reply;
    }

    HttpService server;
    const QUrl url{QString("http://127.0.0.1:%1").arg(server.listen(0))};
    std::vector<ServiceRequest> requests;
    ServiceReply reply = ServiceReply::json({{"name", "a/b+c=="}, {"value", "secret"}});
    bool holdsReplies = false;
    Promise<bool> heldReplies; // lets them go
    int openRequests = 0;

    std::vector<std::unique_ptr<QWebSocket>> sockets;
    int openSockets = 0;
    std::vector<Json> received;

    ManualClock clock{QDateTime(QDate(2026, 3, 1), QTime(12, 0), Qt::UTC)};
    Settings settings;
    QuillfernClientContext context{settings};
    HttpClient http;
    std::optional<QString> accessToken = "access";
    LiveService service{{url.resolved(QUrl("/api")), http, context},
        [this](std::stop_token) -> Task<std::optional<QString>> { co_return accessToken; }};
    LiveProviders providers{service, settings, clock, environment()};

    QProcessEnvironment environment() const
    {
        QProcessEnvironment environment;
        environment.insert("QUILLFERN_GEMINI_URL", url.toString());
        environment.insert("QUILLFERN_OPENAI_URL", url.toString());
        return environment;
    }
};
