#pragma once

#include "base/Clock.h"
#include "live/values/LiveProvider.h"

// Measures how long the user waits for the parts of an answer, from the end of what was said.
class OpenAIRealtimeLatency {
public:
    OpenAIRealtimeLatency(Clock& clock, QString modelName)
        : m_clock(clock)
        , m_modelName(std::move(modelName))
    {
    }

    void beginTurn();
    void markTurnCompletedIfNeeded();

    // Each gives a metric only the first time in a turn or response.
    std::optional<QuillfernLiveLatencyMetric> responseCreated();
    std::optional<QuillfernLiveLatencyMetric> firstAudioDelta();
    std::optional<QuillfernLiveLatencyMetric> firstToolCall(const QString& toolName);

    QuillfernLiveLatencyMetric metric(
        const QString& name, const QDateTime& start, std::optional<QString> detail = {}) const;

private:
    struct Turn {
        std::optional<QDateTime> completedAt;
        std::optional<QDateTime> responseStartedAt;
        bool hasToldAudio = false;
        bool hasToldToolCall = false;

        std::optional<QDateTime> start() const
        {
            return completedAt ? completedAt : responseStartedAt;
        }
    };

    Clock& m_clock;
    const QString m_modelName;
    Turn m_turn;
};
