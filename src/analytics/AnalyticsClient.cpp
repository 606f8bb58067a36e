#include "AnalyticsClient.h"

#include "base/JsonText.h"

AnalyticsClient::AnalyticsClient(HttpClient& http, QUrl host, QString token, QString anonymousID)
    : m_http(http)
    , m_host(std::move(host))
    , m_token(std::move(token))
    , m_anonymousID(std::move(anonymousID))
    , m_distinctID(m_anonymousID)
{
}

void AnalyticsClient::capture(const QString& event, const Json& properties)
{
    send("/events", {{"event", toJson(event)}, {"properties", properties}});
}

void AnalyticsClient::identify(const QString& userID, const Json& personProperties)
{
    m_distinctID = userID;
    send("/persons", {{"properties", personProperties}});
}

void AnalyticsClient::reset() { m_distinctID = m_anonymousID; }

void AnalyticsClient::send(const QString& route, const Json& content)
{
    Json body{{"token", toJson(m_token)}, {"distinct_id", toJson(m_distinctID)}};
    body.update(content);
    const QUrl url(m_host.toString() + route); // the host may end in a slash
    HttpRequest request{.url = url.adjusted(QUrl::NormalizePathSegments),
        .headers = {{"Content-Type", "application/json"}},
        .body = jsonText(body),
        .timeout = std::chrono::seconds(10)};
    m_queue.add([this, request = std::move(request)](std::stop_token stop) -> Task<> {
        try {
            co_await m_http.send(request, stop);
        } catch (const HttpFailure&) {
        }
    });
}
