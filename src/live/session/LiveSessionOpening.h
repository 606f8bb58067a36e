#pragma once

#include "LiveNativeContext.h"
#include "LiveSessionCompanion.h"

// Has the model speak first: about the guide that the session was started for, or an invitation
// when the user says nothing.
class LiveSessionOpening {
public:
    LiveSessionOpening(const LiveSessionState& state, LiveSessionCompanion& companion,
        const LiveSessionSettings& settings, LiveConversation& conversation,
        const LiveNativeContext& context, const LiveUsageTracker& usage, Clock& clock);

    enum class StarterNudge { Allowed, Suppressed };
    void beginSession(StarterNudge nudge)
    {
        m_mayNudge = nudge == StarterNudge::Allowed;
        m_hasNudged = m_wasRefused = false;
    }

    void scheduleGuideStart(bool hasSetupContext);
    void scheduleStarterNudge();
    // The connection was refused so late that the model has said nothing: it is to begin again on
    // the next one.
    void noteRefusal();
    void resume();
    void cancelGuideStart() { m_guideStart.cancel(); }
    void cancelStarterNudge() { m_starterNudge.cancel(); }
    void cancel() { cancelGuideStart(), cancelStarterNudge(); }

    // Of the template that the session's instructions came from; none without one.
    std::optional<Json> currentTemplateAnalyticsProperties() const;

private:
    bool hasUserInteractedThisSession() const;
    bool mayNudgeNow() const;
    void sendGuideStartRequest();
    void sendStarterNudge();

    const LiveSessionState& m_state;
    LiveSessionCompanion& m_companion;
    const LiveSessionSettings& m_settings;
    LiveConversation& m_conversation;
    const LiveNativeContext& m_context;
    const LiveUsageTracker& m_usage;
    bool m_mayNudge = true;
    bool m_hasNudged = false; // in this session, on a connection that wasn't refused
    bool m_wasRefused = false;
    std::optional<SessionInstructions::Guide> m_scheduledGuide;
    DelayedAction m_guideStart;
    DelayedAction m_starterNudge;
};
