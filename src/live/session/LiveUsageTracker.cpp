#include "LiveUsageTracker.h"

#include "base/Dates.h"
#include "live/providers/LiveSessionTokenProviderError.h"

using namespace std::chrono_literals;

namespace {

constexpr auto heartbeatInterval = 30s;

}

void LiveUsageTracker::reset(std::optional<QString> nextSessionID)
{
    m_heartbeat.cancel();
    m_sessionID = std::move(nextSessionID);
    m_sessionStartedAt = m_pushToTalkStartedAt = std::nullopt;
    m_reconnectCount = m_snapshotSequence = 0;
}

void LiveUsageTracker::recordSessionStarted(const std::optional<Json>& projectTemplateProperties)
{
    m_sessionStartedAt = m_clock.now();
    m_pushToTalkStartedAt = std::nullopt;
    m_reconnectCount = m_snapshotSequence = 0;
    emitEvent("gemini_live_session_started", Json::object());
    if (projectTemplateProperties)
        m_companion.onUsageEvent("project_template_session_started", *projectTemplateProperties);

    m_heartbeat.start([this](std::stop_token stop) -> Task<> {
        for (;;) {
            co_await m_clock.sleep(heartbeatInterval, stop);
            if (!m_state.isActive()) co_return;
            emitEvent("gemini_live_session_heartbeat",
                {{"elapsed_seconds", wholeSecondsBetween(*m_sessionStartedAt, m_clock.now())}});
        }
    });
}

void LiveUsageTracker::recordPushToTalkStarted()
{
    if (!m_pushToTalkStartedAt) m_pushToTalkStartedAt = m_clock.now();
}

void LiveUsageTracker::recordPushToTalkEnded()
{
    if (!m_sessionID || !m_pushToTalkStartedAt) return;
    const QDateTime start = *std::exchange(m_pushToTalkStartedAt, std::nullopt);
    if (m_clock.now() > start)
        emitEvent("gemini_live_push_to_talk_used",
            {{"duration_seconds", wholeSecondsBetween(start, m_clock.now())}});
}

void LiveUsageTracker::recordSnapshot(const GeminiLiveUsageSnapshot& snapshot)
{
    if (m_sessionID)
        m_companion.onUsageEvent("gemini_live_usage_snapshot",
            snapshot.analyticsProperties(*m_sessionID, ++m_snapshotSequence));
}

void LiveUsageTracker::recordSessionFailed(const std::exception& error)
{
    const auto* tokenError = dynamic_cast<const LiveSessionTokenProviderError*>(&error);
    Json properties{{"phase", toJson(m_state.interactionPhase())},
        {"error_category", tokenError ? "token_provider" : "runtime"}};
    if (tokenError && tokenError->statusCode) properties["status_code"] = *tokenError->statusCode;
    emitEvent("gemini_live_session_failed", std::move(properties));
}

void LiveUsageTracker::recordSessionEnded(const QString& reason)
{
    if (m_sessionStartedAt) {
        recordPushToTalkEnded();
        emitEvent("gemini_live_session_ended",
            {{"duration_seconds", wholeSecondsBetween(*m_sessionStartedAt, m_clock.now())},
                {"end_reason", toJson(reason)}, {"reconnect_count", m_reconnectCount},
                {"audio_chunk_count", m_state.sentAudioChunkCount()},
                {"screen_frame_count", m_state.sentVideoFrameCount()},
                {"received_audio_chunk_count", m_state.receivedAudioChunkCount()},
                {"suppressed_echo_audio_chunk_count", m_state.suppressedEchoAudioChunkCount()}});
    }
    reset();
}

void LiveUsageTracker::emitEvent(const char* name, Json properties) const
{
    if (m_sessionID) properties["session_id"] = toJson(*m_sessionID);
    m_companion.onUsageEvent(name, properties);
}
