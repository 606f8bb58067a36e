#pragma once

#include "base/Clock.h"
#include "base/JsonRecord.h"
#include "live/values/SessionStatus.h"

// Measures a live session and reports it as named events.
class LiveUsageTracker {
public:
    using OnUsageEvent = std::function<void(const QString& name, const Json& properties)>;
    struct Counters {
        qint64 sentAudioChunks = 0;
        qint64 sentVideoFrames = 0;
        qint64 receivedAudioChunks = 0;
        qint64 suppressedEchoAudioChunks = 0;
    };

    LiveUsageTracker(Clock& clock, OnUsageEvent onUsageEvent)
        : m_clock(clock)
        , m_onUsageEvent(std::move(onUsageEvent))
    {
    }

    // Forgets the last session and names the next one, which has not started yet.
    void reset(std::optional<QString> nextSessionID = std::nullopt);

    // `isSessionActive` ends the heartbeat when it turns false.
    void recordSessionStarted(const std::optional<Json>& projectTemplateProperties,
        std::function<bool()> isSessionActive);
    void recordPushToTalkStarted();
    void recordPushToTalkEnded();
    void recordReconnect() { ++m_reconnectCount; }
    // The number of the next usage snapshot; none without a session.
    std::optional<qint64> nextSnapshotSequence();
    void recordSessionFailed(const std::exception& error, GeminiLiveInteractionPhase phase);
    // Reports only a session that had started, and forgets it.
    void recordSessionEnded(const QString& reason, const Counters& counters);

    const std::optional<QString>& sessionID() const { return m_sessionID; }
    const std::optional<QDateTime>& sessionStartedAt() const { return m_sessionStartedAt; }

private:
    void emitEvent(const char* name, Json properties) const;

    Clock& m_clock;
    OnUsageEvent m_onUsageEvent;
    std::optional<QString> m_sessionID;
    std::optional<QDateTime> m_sessionStartedAt;
    std::optional<QDateTime> m_pushToTalkStartedAt;
    qint64 m_reconnectCount = 0;
    qint64 m_snapshotSequence = 0;
    TaskSlot m_heartbeat;
};
