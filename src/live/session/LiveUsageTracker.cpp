#include "LiveUsageTracker.h"

#include "base/Dates.h"
#include "live/providers/LiveSessionTokenProviderError.h"

using namespace std::chrono_literals;

namespace {

constexpr auto heartbeatInterval = 30s;

const char* nameOfPhase(GeminiLiveInteractionPhase phase)
{
    switch (phase) {
    case GeminiLiveInteractionPhase::Idle:
        return "idle";
    case GeminiLiveInteractionPhase::Connecting:
        return "connecting";
    case GeminiLiveInteractionPhase::Listening:
        return "listening";
    case GeminiLiveInteractionPhase::Thinking:
        return "thinking";
    case GeminiLiveInteractionPhase::Searching:
        return "searching";
    case GeminiLiveInteractionPhase::Speaking:
        return "speaking";
    }
    return "";
}

}

void LiveUsageTracker::reset(std::optional<QString> nextSessionID)
{
    m_heartbeat.cancel();
    m_sessionID = std::move(nextSessionID);
    m_sessionStartedAt = m_pushToTalkStartedAt = std::nullopt;
    m_reconnectCount = m_snapshotSequence = 0;
}

void LiveUsageTracker::recordSessionStarted(
    const std::optional<Json>& projectTemplateProperties, std::function<bool()> isSessionActive)
{
    m_sessionStartedAt = m_clock.now();
    m_pushToTalkStartedAt = std::nullopt;
    m_reconnectCount = m_snapshotSequence = 0;
    emitEvent("gemini_live_session_started", Json::object());
    if (projectTemplateProperties)
        m_onUsageEvent("project_template_session_started", *projectTemplateProperties);

    m_heartbeat.start([this, isSessionActive](std::stop_token stop) -> Task<> {
        for (;;) {
            co_await m_clock.sleep(heartbeatInterval, stop);
            if (!isSessionActive()) co_return;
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

std::optional<qint64> LiveUsageTracker::nextSnapshotSequence()
{
    return m_sessionID ? std::optional(++m_snapshotSequence) : std::nullopt;
}

void LiveUsageTracker::recordSessionFailed(
    const std::exception& error, GeminiLiveInteractionPhase phase)
{
    const auto* tokenError = dynamic_cast<const LiveSessionTokenProviderError*>(&error);
    Json properties{{"phase", nameOfPhase(phase)},
        {"error_category", tokenError ? "token_provider" : "runtime"}};
    if (tokenError && tokenError->statusCode) properties["status_code"] = *tokenError->statusCode;
    emitEvent("gemini_live_session_failed", std::move(properties));
}

void LiveUsageTracker::recordSessionEnded(const QString& reason, const Counters& counters)
{
    if (m_sessionStartedAt) {
        recordPushToTalkEnded();
        emitEvent("gemini_live_session_ended",
            {{"duration_seconds", wholeSecondsBetween(*m_sessionStartedAt, m_clock.now())},
                {"end_reason", toJson(reason)}, {"reconnect_count", m_reconnectCount},
                {"audio_chunk_count", counters.sentAudioChunks},
                {"screen_frame_count", counters.sentVideoFrames},
                {"received_audio_chunk_count", counters.receivedAudioChunks},
                {"suppressed_echo_audio_chunk_count", counters.suppressedEchoAudioChunks}});
    }
    reset();
}

void LiveUsageTracker::emitEvent(const char* name, Json properties) const
{
    if (m_sessionID) properties["session_id"] = toJson(*m_sessionID);
    m_onUsageEvent(name, properties);
}
