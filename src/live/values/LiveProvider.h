#pragma once

#include "base/JsonRecord.h"

#include <QProcessEnvironment>

// The realtime service that a live session talks to.
enum class QuillfernLiveProvider { Gemini, OpenAIRealtime };

template <>
inline constexpr auto namesOf<QuillfernLiveProvider> =
    std::to_array<Name<QuillfernLiveProvider>>({{QuillfernLiveProvider::Gemini, "gemini"},
        {QuillfernLiveProvider::OpenAIRealtime, "openai_realtime"}});

QString titleText(QuillfernLiveProvider provider);
QString modelTitleText(QuillfernLiveProvider provider);

// The model to connect with: the one the environment names, else the provider's default.
QString resolvedModelName(QuillfernLiveProvider provider,
    const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());

// One measurement of a live connection.
struct QuillfernLiveLatencyMetric {
    QuillfernLiveProvider provider = QuillfernLiveProvider::Gemini;
    QString modelName;
    QString metricName;
    qint64 elapsedMilliseconds = 0;
    std::optional<QString> detail;

    bool operator==(const QuillfernLiveLatencyMetric&) const = default;
};
