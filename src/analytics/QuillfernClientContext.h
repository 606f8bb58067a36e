#pragma once

#include "app/Configuration.h"
#include "base/Settings.h"
#include "live/values/LiveProvider.h"

// What every event and several requests tell of this program. Properties are JSON objects.
class QuillfernClientContext {
public:
    QuillfernClientContext(Settings& settings, Configuration configuration = {})
        : m_settings(settings)
        , m_configuration(std::move(configuration))
    {
    }

    Json baseEventProperties() const;
    Json liveProviderEventProperties(QuillfernLiveProvider provider) const;
    Json analyticsProperties(const QuillfernLiveLatencyMetric& metric) const;

    // Stays the same as long as the settings are kept.
    QString clientInstanceID() const;

private:
    Settings& m_settings;
    const Configuration m_configuration;
};
