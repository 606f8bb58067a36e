#pragma once

#include "base/HttpClient.h"
#include "base/JsonRecord.h"

// Sends events and persons to an analytics service, in their order and in the background. What
// fails is dropped.
//
// POST <host>/events   {"token", "distinct_id", "event", "properties"}
// POST <host>/persons  {"token", "distinct_id", "properties"}
class AnalyticsClient {
public:
    // Events belong to `anonymousID` until a user is identified.
    AnalyticsClient(HttpClient& http, QUrl host, QString token, QString anonymousID);

    void capture(const QString& event, const Json& properties);
    void identify(const QString& userID, const Json& personProperties);
    void reset();

private:
    void send(const QString& route, const Json& content);

    HttpClient& m_http;
    const QUrl m_host;
    const QString m_token;
    const QString m_anonymousID;
    QString m_distinctID;
    TaskQueue m_queue;
};
