#pragma once

#include "analytics/QuillfernAnalytics.h"
#include "bar/control/CompanionState.h"
#include "live/session/LiveSessionState.h"

// What the companion and the live session report to analytics under the names of the event
// catalogue. Other events go to QuillfernAnalytics::capture directly.
class EventTracker {
public:
    EventTracker(QuillfernAnalytics& analytics, const QuillfernClientContext& clientContext,
        const LiveSessionState& session, const CompanionState& companion)
        : m_analytics(analytics)
        , m_clientContext(clientContext)
        , m_session(session)
        , m_companion(companion)
    {
    }

    // Sends nothing when the catalogue doesn't know the name.
    void trackEvent(const QString& name, Json properties = Json::object());

private:
    QuillfernAnalytics& m_analytics;
    const QuillfernClientContext& m_clientContext;
    const LiveSessionState& m_session;
    const CompanionState& m_companion;
};
