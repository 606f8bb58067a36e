#include "OpenAIRealtimeLatency.h"

void OpenAIRealtimeLatency::beginTurn() { m_turn = {.completedAt = m_clock.now()}; }

void OpenAIRealtimeLatency::markTurnCompletedIfNeeded()
{
    if (!m_turn.completedAt) m_turn.completedAt = m_clock.now();
}

std::optional<QuillfernLiveLatencyMetric> OpenAIRealtimeLatency::responseCreated()
{
    m_turn = {.completedAt = m_turn.completedAt, .responseStartedAt = m_clock.now()};
    if (!m_turn.completedAt) return std::nullopt;
    return metric("response_created", *m_turn.completedAt);
}

std::optional<QuillfernLiveLatencyMetric> OpenAIRealtimeLatency::firstAudioDelta()
{
    if (std::exchange(m_turn.hasToldAudio, true)) return std::nullopt;
    return metric("first_audio_delta", m_turn.start().value_or(m_clock.now()));
}

std::optional<QuillfernLiveLatencyMetric> OpenAIRealtimeLatency::firstToolCall(
    const QString& toolName)
{
    if (std::exchange(m_turn.hasToldToolCall, true)) return std::nullopt;
    return metric("first_tool_call", m_turn.start().value_or(m_clock.now()), toolName);
}

QuillfernLiveLatencyMetric OpenAIRealtimeLatency::metric(
    const QString& name, const QDateTime& start, std::optional<QString> detail) const
{
    return {QuillfernLiveProvider::OpenAIRealtime, m_modelName, name,
        std::max<qint64>(0, start.msecsTo(m_clock.now())), std::move(detail)};
}
