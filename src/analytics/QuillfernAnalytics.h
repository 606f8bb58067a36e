#pragma once

#include "AnalyticsClient.h"
#include "QuillfernClientContext.h"

// The program's only road to its analytics service. Without a project token it does nothing.
class QuillfernAnalytics {
public:
    QuillfernAnalytics(const QuillfernClientContext& context, HttpClient& http)
        : m_context(context)
        , m_http(http)
    {
    }

    // Takes the token and the host from the environment (QUILLFERN_ANALYTICS_TOKEN and
    // QUILLFERN_ANALYTICS_HOST), else from the configuration.
    void configureIfNeeded(
        const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment(),
        const Configuration& configuration = {});

    void capture(const QString& eventName, const Json& properties = Json::object());
    void identify(const QString& userID, const QString& email);
    // What comes after a sign-out no longer belongs to the user.
    void reset();

    void captureAdaptiveBarActionClicked(
        const QString& actionType, const QString& actionID, const QString& surface);
    void captureListeningToggled(
        bool isListening, const QString& listeningMode, const QString& source);

    static Json sanitizedProperties(const Json& properties);

    // Events that the coordinator reports are sent under these names and with these properties
    // only.
    struct EventDefinition {
        QString canonicalName;
        std::set<QString> allowedKeys;
    };
    static std::optional<EventDefinition> eventDefinition(const QString& name);
    static Json allowedProperties(const Json& properties, const std::set<QString>& keys);

private:
    const QuillfernClientContext& m_context;
    HttpClient& m_http;
    std::unique_ptr<AnalyticsClient> m_client;
};
