#include "LiveSessionOpening.h"

using namespace std::chrono_literals;
using RunningAnswer = LiveConversation::RunningAnswer;

namespace {
// Whether it was speech, which needs no opening, is known only when its words come or don't.
constexpr auto waitForWords = 500ms;
}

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
    m_scheduledGuide = m_settings.instructions().guide;
    if (hasSetupContext && m_scheduledGuide && !m_scheduledGuide->isFinished)
        m_guideStart.schedule(900ms);
}

void LiveSessionOpening::noteRefusal()
{
    m_hasNudged = false;
    m_wasRefused = true;
}

void LiveSessionOpening::resume()
{
    if (!std::exchange(m_wasRefused, false)) return;
    scheduleGuideStart(true); // a guide is a setup context
    scheduleStarterNudge();
}

void LiveSessionOpening::sendGuideStartRequest()
{
    // The user may have been quicker, or changed the instructions.
    if (m_state.interactionPhase() != GeminiLiveInteractionPhase::Listening
        || !m_conversation.hasConnection() || m_settings.instructions().guide != m_scheduledGuide
        || m_settings.hasUnappliedChanges() || hasUserInteractedThisSession())
        return;
    if (m_conversation.areWordsAwaited()) return m_guideStart.schedule(waitForWords);
    const LiveNativeState context = m_context.currentState();
    m_conversation.beginRequest(RunningAnswer::Leave);
    m_companion.onUsageEvent(
        "project_template_guide_started", *currentTemplateAnalyticsProperties());
    m_conversation.sendCurrentScreenContext("guide start"); // a picture comes along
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
    if (m_conversation.areWordsAwaited()) return m_starterNudge.schedule(waitForWords);
    m_hasNudged = true;
    m_conversation.beginRequest(RunningAnswer::Leave, GeminiLiveInteractionPhase::Thinking);
    const bool isPushToTalk = m_state.listeningMode() == GeminiLiveListeningMode::PushToTalk;
    const WayToAnswer way = !m_state.hasMicrophone() ? WayToAnswer::Typing
        : isPushToTalk                               ? WayToAnswer::HoldingToTalk
                                                     : WayToAnswer::Speaking;
    m_conversation.client()->sendText(
        starterNudgeText(way, m_context.currentState().isPlanUnderWay));
}

bool LiveSessionOpening::mayNudgeNow() const
{
    const bool isDeaf = m_state.listeningMode() == GeminiLiveListeningMode::HandsFree
        && m_state.isMicrophoneMuted();
    return m_mayNudge && !m_hasNudged && !m_guideStart.isPending() && m_conversation.hasConnection()
        && !isDeaf && !hasUserInteractedThisSession();
}

bool LiveSessionOpening::hasUserInteractedThisSession() const
{
    return m_state.isUserSpeechActive() || !m_state.conversationTranscriptEntries().empty();
}

std::optional<Json> LiveSessionOpening::currentTemplateAnalyticsProperties() const
{
    const SessionInstructions instructions = m_settings.instructions();
    if (!instructions.guide) return std::nullopt;
    Json properties{{"template_slug", toJson(instructions.guide->slug)},
        {"template_name", toJson(instructions.guide->name)}};
    const auto add = [&properties](const char* key, const auto& value) {
        if (value) properties[key] = toJson(*value);
    };
    add("session_id", m_usage.sessionID());
    add("template_launch_id", instructions.guide->launchID);
    add("workflow_id", instructions.workflowID);
    return properties;
}
