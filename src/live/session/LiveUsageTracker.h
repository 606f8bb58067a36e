#pragma once

#include "LiveSessionCompanion.h"
#include "LiveSessionState.h"
#include "base/Clock.h"
#include "live/values/GeminiLiveUsageSnapshot.h"

// Measures a live session and reports it as named events.
class LiveUsageTracker {
public:
    LiveUsageTracker(const LiveSessionState& state, Clock& clock, LiveSessionCompanion& companion)
        : m_state(state)
        , m_clock(clock)
        , m_companion(companion)
    {
    }

    // Forgets the last session and names the next one, which has not started yet.
    void reset(std::optional<QString> nextSessionID = std::nullopt);

    void recordSessionStarted(const std::optional<Json>& projectTemplateProperties);
    void recordPushToTalkStarted();
    void recordPushToTalkEnded();
    void recordReconnect() { ++m_reconnectCount; }
    void recordSnapshot(const GeminiLiveUsageSnapshot& snapshot);
    void recordSessionFailed(const std::exception& error);
    // Reports only a session that had started, and forgets it.
    void recordSessionEnded(const QString& reason);

    const std::optional<QString>& sessionID() const { return m_sessionID; }
    const std::optional<QDateTime>& sessionStartedAt() const { return m_sessionStartedAt; }

private:
    void emitEvent(const char* name, Json properties) const;

    const LiveSessionState& m_state;
    Clock& m_clock;
    LiveSessionCompanion& m_companion;
    std::optional<QString> m_sessionID;
    std::optional<QDateTime> m_sessionStartedAt;
    std::optional<QDateTime> m_pushToTalkStartedAt;
    qint64 m_reconnectCount = 0;
    qint64 m_snapshotSequence = 0;
    TaskSlot m_heartbeat;
};
