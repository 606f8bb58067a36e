#include "QuillfernClientContext.h"

#include "app/UserDefaultsKeyCatalog.h"
#include "base/Ids.h"

Json QuillfernClientContext::baseEventProperties() const
{
    return {{"app_version", toJson(m_configuration.version)},
        {"app_build", toJson(m_configuration.build)}, {"build_channel", "release"}};
}

Json QuillfernClientContext::liveProviderEventProperties(QuillfernLiveProvider provider) const
{
    Json properties = baseEventProperties();
    properties["provider"] = toJson(provider);
    properties["model"] = toJson(resolvedModelName(provider));
    if (const auto level = thinkingLevel(provider)) properties["thinking_level"] = toJson(*level);
    return properties;
}

Json QuillfernClientContext::analyticsProperties(const QuillfernLiveLatencyMetric& metric) const
{
    Json properties = liveProviderEventProperties(metric.provider);
    properties["model"] = toJson(metric.modelName);
    properties["metric_name"] = toJson(metric.metricName);
    properties["elapsed_ms"] = metric.elapsedMilliseconds;
    if (metric.detail) properties["detail"] = toJson(*metric.detail);
    return properties;
}

QString QuillfernClientContext::clientInstanceID() const
{
    const QString& key = UserDefaultsKeyCatalog::quillfernClientInstanceID;
    const QString stored = m_settings.text(key).trimmed();
    if (!stored.isEmpty()) return stored;
    const QString created = newUuidText();
    m_settings.set(key, created);
    return created;
}
