#include "QuillfernAnalytics.h"

#include "base/Text.h"

namespace {

QString shortened(const QString& text) { return firstCharacters(text.trimmed(), 120); }

// Null for a value that isn't sent.
Json sanitizedValue(const Json& value)
{
    if (value.is_string()) {
        const QString text = shortened(fromJson<QString>(value));
        return text.isEmpty() ? Json() : toJson(text);
    }
    if (value.is_number_float()) return std::isfinite(value.get<double>()) ? value : Json();
    return value.is_boolean() || value.is_number() ? value : Json();
}

// A build may leave the name of a setting, such as "$(TOKEN)", where its value should stand.
std::optional<QString> configuredText(
    const QProcessEnvironment& environment, const QString& variable, const QString& configured)
{
    for (const QString& source : {environment.value(variable), configured})
        if (const QString text = shortened(source); !text.isEmpty() && !text.contains("$("))
            return text;
    return std::nullopt;
}

}

void QuillfernAnalytics::configureIfNeeded(
    const QProcessEnvironment& environment, const Configuration& configuration)
{
    if (m_client) return;
    const auto token =
        configuredText(environment, "QUILLFERN_ANALYTICS_TOKEN", configuration.analyticsToken);
    if (!token) return;
    const auto host =
        configuredText(environment, "QUILLFERN_ANALYTICS_HOST", configuration.analytics.toString());
    m_client = std::make_unique<AnalyticsClient>(
        m_http, QUrl(host.value_or(QString())), *token, m_context.clientInstanceID());
}

void QuillfernAnalytics::capture(const QString& eventName, const Json& properties)
{
    const QString name = shortened(eventName);
    if (name.isEmpty() || !m_client) return;
    Json all = sanitizedProperties(m_context.baseEventProperties());
    all.update(sanitizedProperties(properties));
    m_client->capture(name, all);
}

void QuillfernAnalytics::identify(const QString& userID, const QString& email)
{
    const QString id = shortened(userID);
    if (id.isEmpty() || !m_client) return;
    Json person = sanitizedProperties(m_context.baseEventProperties());
    if (const QString address = shortened(email); !address.isEmpty())
        person["email"] = toJson(address);
    m_client->identify(id, person);
}

void QuillfernAnalytics::reset()
{
    if (m_client) m_client->reset();
}

void QuillfernAnalytics::captureAdaptiveBarActionClicked(
    const QString& actionType, const QString& actionID, const QString& surface)
{
    capture("adaptive_bar_action_clicked",
        {{"action_type", toJson(actionType)}, {"action_id", toJson(actionID)},
            {"surface", toJson(surface)}});
}

void QuillfernAnalytics::captureListeningToggled(
    bool isListening, const QString& listeningMode, const QString& source)
{
    capture("listening_toggled",
        {{"is_listening", isListening}, {"listening_mode", toJson(listeningMode)},
            {"source", toJson(source)}});
}

Json QuillfernAnalytics::sanitizedProperties(const Json& properties)
{
    Json sanitized = Json::object();
    for (const auto& [key, value] : properties.items()) {
        const QString cleanKey = shortened(QString::fromStdString(key));
        const Json cleanValue = sanitizedValue(value);
        if (!cleanKey.isEmpty() && !cleanValue.is_null())
            sanitized[cleanKey.toStdString()] = cleanValue;
    }
    return sanitized;
}

Json QuillfernAnalytics::allowedProperties(const Json& properties, const std::set<QString>& keys)
{
    Json allowed = Json::object();
    for (const auto& [key, value] : properties.items())
        if (keys.contains(QString::fromStdString(key))) allowed[key] = value;
    return allowed;
}
