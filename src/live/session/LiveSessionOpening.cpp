#include "LiveSessionOpening.h"

using namespace std::chrono_literals;
using RunningAnswer = LiveConversation::RunningAnswer;

LiveSessionOpening::LiveSessionOpening(const LiveSessionState& state,
    LiveSessionCompanion& companion, const LiveSessionSettings& settings,
    LiveConversation& conversation, const LiveNativeContext& context, const LiveUsageTracker& usage,
    Clock& clock)
    : m_state(state)
    , m_companion(companion)
    , m_settings(settings)
    , m_conversation(conversation)
    , m_context(context)
    , m_usage(usage)
    , m_guideStart(clock, [this] { sendGuideStartRequest(); })
    , m_starterNudge(clock, [this] { sendStarterNudge(); })
{
}

void LiveSessionOpening::scheduleGuideStart(bool hasSetupContext)
{
    m_guideStart.cancel();
    m_scheduledGuide = currentGuide();
    if (hasSetupContext && m_scheduledGuide) m_guideStart.schedule(900ms);
}

void LiveSessionOpening::sendGuideStartRequest()
{
    // The user may have been quicker, or changed the instructions.
    if (m_state.interactionPhase() != GeminiLiveInteractionPhase::Listening
        || !m_state.isConnected() || currentGuide() != m_scheduledGuide
        || m_settings.hasUnappliedChanges() || hasUserInteractedThisSession())
        return;
    const LiveNativeState context = m_context.currentState();
    m_conversation.beginRequest(RunningAnswer::Leave);
    m_companion.onUsageEvent(
        "project_template_guide_started", *currentTemplateAnalyticsProperties());
    m_conversation.client()->sendText(
        guideStartRequestText(m_scheduledGuide->name, m_scheduledGuide->slug, context));
}

void LiveSessionOpening::scheduleStarterNudge()
{
    m_starterNudge.cancel();
    if (mayNudgeNow()) m_starterNudge.schedule(4s);
}

void LiveSessionOpening::sendStarterNudge()
{
    if (!mayNudgeNow() || m_state.interactionPhase() != GeminiLiveInteractionPhase::Listening)
        return;
    m_mayNudge = false;
    m_conversation.beginRequest(RunningAnswer::Leave, GeminiLiveInteractionPhase::Thinking);
    m_conversation.client()->sendText(starterNudgeText(m_state.listeningMode()));
}

bool LiveSessionOpening::mayNudgeNow() const
{
    const bool isDeaf = m_state.listeningMode() == GeminiLiveListeningMode::HandsFree
        && m_state.isMicrophoneMuted();
    return m_mayNudge && !m_guideStart.isPending() && m_state.isConnected() && !isDeaf
        && !hasUserInteractedThisSession();
}

bool LiveSessionOpening::hasUserInteractedThisSession() const
{
    return m_state.isUserSpeechActive() || !m_state.conversationTranscriptEntries().empty();
}

std::optional<LiveSessionOpening::Guide> LiveSessionOpening::currentGuide() const
{
    const auto& name = m_state.sessionContextSourceTemplateName();
    const auto& slug = m_state.sessionContextSourceTemplateSlug();
    return name && slug ? std::optional(Guide{*name, *slug}) : std::nullopt;
}

std::optional<Json> LiveSessionOpening::currentTemplateAnalyticsProperties() const
{
    if (!m_state.sessionContextSourceTemplateSlug()) return std::nullopt;
    Json properties = Json::object();
    const auto add = [&properties](const char* key, const auto& value) {
        if (value) properties[key] = toJson(*value);
    };
    add("template_slug", m_state.sessionContextSourceTemplateSlug());
    add("session_id", m_usage.sessionID());
    add("template_name", m_state.sessionContextSourceTemplateName());
    add("template_launch_id", m_state.sessionContextSourceTemplateLaunchID());
    add("workflow_id", m_state.sessionContextWorkflowID());
    return properties;
}
