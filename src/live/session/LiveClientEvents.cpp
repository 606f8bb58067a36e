#include "LiveClientEvents.h"

#include "live/providers/LiveToolResponses.h"

using namespace std::chrono_literals;

LiveClientEvents::LiveClientEvents(const LiveSessionState& state, LiveSessionCompanion& companion,
    Clock& clock, LiveConversation& conversation, const LiveScreenSharing& screen,
    LiveSessionDisplay& display, ChallengeMilestoneManager& challenges, LiveUsageTracker& usage,
    const QuillfernClientContext& clientContext, Actions actions)
    : screenAnalysis(clock, DelegatedRequest::screenAnalysis)
    , deepThinking(clock, DelegatedRequest::deepThinking)
    , m_state(state)
    , m_companion(companion)
    , m_conversation(conversation)
    , m_screen(screen)
    , m_display(display)
    , m_challenges(challenges)
    , m_usage(usage)
    , m_clientContext(clientContext)
    , m_actions(std::move(actions))
    , m_planHandoff(clock, [] { })
{
}

void LiveClientEvents::forgetDelegatedWork()
{
    screenAnalysis.reset();
    deepThinking.reset();
}

void LiveClientEvents::suppressTodoPlanUpdatesForDeepThinkingHandoff()
{
    m_planHandoff.schedule(20s);
}

void LiveClientEvents::onInterrupted()
{
    if (!m_state.isLivePaused()) endPlanHandoff();
    m_conversation.handleInterruption();
}

void LiveClientEvents::onModelTurnComplete()
{
    if (!m_state.isLivePaused()) endPlanHandoff();
    if (m_conversation.handleModelTurnComplete()) m_actions.supplementReceived(std::nullopt);
}

void LiveClientEvents::onGuideDirective(const GeminiQuillfernDirective& directive)
{
    if (!m_conversation.acceptOutput()) return;
    m_display.apply(directive);
}

void LiveClientEvents::onTodoPlanDirective(const GeminiLiveTodoPlanDirective& directive)
{
    if (!m_conversation.acceptOutput()) return;
    if (m_planHandoff.isPending()) {
        qInfo("ℹ️ Suppressed update_live_todo_plan during delegated deep thinking handoff");
        return;
    }
    m_display.apply(directive);
}

void LiveClientEvents::onAdaptiveBarQuickActionsDirective(
    const GeminiLiveAdaptiveBarQuickActionsDirective& directive)
{
    if (!m_conversation.acceptOutput()) return;
    m_display.apply(directive);
    m_conversation.returnToListeningAfterNonSpokenOutput();
}

void LiveClientEvents::onChallengeMilestoneDirective(const ChallengeMilestoneDirective& directive)
{
    if (m_conversation.isOutputIgnored()) return; // no answer to a chip
    if (const auto* update = std::get_if<ChallengeProgressUpdate>(&directive))
        m_challenges.updateProgress(*update);
    else
        m_challenges.startChallenge(std::get<ChallengeRecord>(directive));
}

DelegatedRequest::Conditions LiveClientEvents::conditions()
{
    return {
        .isOutputIgnored = !m_conversation.acceptOutput(), .isConnected = m_state.isConnected()};
}

Json LiveClientEvents::onDeepScreenAnalysisRequest(
    const GeminiLiveDeepScreenAnalysisRequest& request)
{
    auto now = conditions();
    now.hasScreenFrame = m_screen.latestScreenAnalysisJPEGFrameData().has_value();
    Json response;
    if (const auto refusal =
            screenAnalysis.begin(request.id, now, [&] { return m_companion.begin(request); })) {
        response = toolErrorResponse(refusal->status, refusal->error);
    } else {
        m_conversation.showProgress(GeminiLiveInteractionPhase::Thinking);
        response = analysisStartedToolResponse();
    }
    return recordToolCallReceived("analyze_screen_in_detail", std::nullopt, response);
}

Json LiveClientEvents::onDeepThinkingRequest(const GeminiLiveDeepThinkingRequest& request)
{
    Json response;
    if (const auto refusal = deepThinking.begin(
            request.id, conditions(), [&] { return m_companion.begin(request); })) {
        response = toolErrorResponse(refusal->status, refusal->error);
    } else {
        m_conversation.showProgress(GeminiLiveInteractionPhase::Thinking);
        response = thinkingStartedToolResponse(request.intent);
    }
    return recordToolCallReceived(request.sourceToolName, request.intent, response);
}

Json LiveClientEvents::recordToolCallReceived(const QString& toolName,
    std::optional<GeminiLiveDeepThinkingIntent> intent, Json response) const
{
    const bool isSuccess = response["result"] == "ok";
    Json properties = m_clientContext.liveProviderEventProperties(m_state.liveProvider());
    if (m_usage.sessionID()) properties["session_id"] = toJson(*m_usage.sessionID());
    properties["client_instance_id"] = toJson(m_clientContext.clientInstanceID());
    properties["tool_name"] = toJson(toolName);
    properties["status"] = response["status"];
    properties["success"] = isSuccess;
    if (intent) properties["intent"] = toJson(*intent);
    m_companion.onUsageEvent("tool_call_received", properties);

    const QString intentText = intent ? " intent=" + nameOf(*intent) : QString();
    qInfo("ℹ️ Live tool call %s status=%s success=%s%s provider=%s", qPrintable(toolName),
        response["status"].get_ref<const std::string&>().c_str(), isSuccess ? "true" : "false",
        qPrintable(intentText), qPrintable(nameOf(m_state.liveProvider())));
    return response;
}

void LiveClientEvents::onUsageSnapshot(const GeminiLiveUsageSnapshot& snapshot)
{
    const auto number = m_usage.nextSnapshotSequence();
    if (number)
        m_companion.onUsageEvent("gemini_live_usage_snapshot",
            snapshot.analyticsProperties(*m_usage.sessionID(), *number));
}

void LiveClientEvents::onLatencyMetric(const QuillfernLiveLatencyMetric& metric)
{
    m_companion.onLatencyMetric(metric);
}
