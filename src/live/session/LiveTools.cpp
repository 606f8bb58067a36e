#include "LiveTools.h"

#include "live/providers/LiveToolResponses.h"
#include "live/values/LiveTool.h"

void LiveTools::show(const GeminiQuillfernDirective& card)
{
    if (m_conversation.acceptOutput()) m_display.apply(card);
}

void LiveTools::show(const GeminiLiveTodoPlanDirective& plan)
{
    if (!m_conversation.acceptOutput()) return;
    if (plan.plan) m_conversation.keepTalk();
    if (plan.plan && m_work.deepThinking.hasJustWrittenPlan())
        m_display.applyProgress(*plan.plan);
    else
        m_display.apply(plan);
}

void LiveTools::show(const GeminiLiveAdaptiveBarQuickActionsDirective& chips)
{
    if (!m_conversation.acceptOutput()) return;
    m_conversation.returnToListeningAfterNonSpokenOutput();
    m_display.apply(chips);
}

void LiveTools::updateChallenge(const ChallengeMilestoneDirective& directive)
{
    if (m_conversation.isOutputIgnored()) return; // no answer to a request
    if (const auto* update = std::get_if<ChallengeProgressUpdate>(&directive))
        m_challenges.updateProgress(*update);
    else
        m_challenges.startChallenge(std::get<ChallengeRecord>(directive));
}

Json LiveTools::begin(const GeminiLiveDeepScreenAnalysisRequest& request)
{
    const bool hasFrame = m_screen.latestScreenAnalysisJPEGFrameData().has_value();
    const auto refusal = m_work.screenAnalysis.request(
        request.id, hasFrame, [&] { return m_companion.begin(request); });
    return answer(
        nameOf(LiveTool::AnalyzeScreen), std::nullopt, refusal, analysisStartedToolResponse());
}

Json LiveTools::begin(const GeminiLiveDeepThinkingRequest& request)
{
    const auto refusal =
        m_work.deepThinking.request(request.id, true, [&] { return m_companion.begin(request); });
    return answer(request.sourceToolName, request.intent, refusal,
        thinkingStartedToolResponse(request.intent));
}

Json LiveTools::answer(const QString& toolName, std::optional<GeminiLiveDeepThinkingIntent> intent,
    const std::optional<DelegatedWork::Refusal>& refusal, const Json& started) const
{
    const Json response = refusal ? toolErrorResponse(refusal->status, refusal->error) : started;
    Json properties = m_clientContext.liveProviderEventProperties(m_state.liveProvider());
    if (m_usage.sessionID()) properties["session_id"] = toJson(*m_usage.sessionID());
    properties["client_instance_id"] = toJson(m_clientContext.clientInstanceID());
    properties["tool_name"] = toJson(toolName);
    properties["status"] = response["status"];
    properties["success"] = !refusal;
    if (intent) properties["intent"] = toJson(*intent);
    m_companion.onUsageEvent("tool_call_received", properties);

    const QString intentText = intent ? " intent=" + nameOf(*intent) : QString();
    qInfo("ℹ️ Live tool call %s status=%s success=%s%s provider=%s", qPrintable(toolName),
        response["status"].get_ref<const std::string&>().c_str(), refusal ? "false" : "true",
        qPrintable(intentText), qPrintable(nameOf(m_state.liveProvider())));
    return response;
}
