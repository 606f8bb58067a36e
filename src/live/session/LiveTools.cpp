#include "LiveTools.h"

#include "challenges/ChallengeProgress.h"
#include "live/providers/LiveToolResponses.h"
#include "live/values/LiveTool.h"
#include "memory/LooseComparison.h"

// Models give a new challenge the id of another one, too.
static QString idOf(const ChallengeRecord& begun, const ChallengeMilestoneManager& challenges)
{
    const auto known = challenges.record(begun.id);
    if (!known || isSameTitle(known->title, begun.title)) return begun.id;
    for (const ChallengeProgressSnapshot& other : challenges.availableChallenges())
        if (isSameTitle(other.title, begun.title)) return other.challengeID;
    return newUuidText();
}

static bool isShown(const GeminiQuillfernDirective& card, const std::optional<QString>& seen)
{
    return seen && std::ranges::any_of(card.visibleTexts(), [&seen](const QString& text) {
        return seen->contains(text);
    });
}

Json LiveTools::answer(const LiveToolRequest& request)
{
    const QString known = m_companion.projectNotes();
    Json answer = std::visit([this](const auto& asked) { return take(asked); }, request);
    // It may have led to another project.
    const QString notes = m_companion.projectNotes();
    if (notes != known && !notes.isEmpty()) answer["noted_in_project"] = toJson(notes);
    return answer;
}

Json LiveTools::ignored() const
{
    return ignoredToolResponse(m_conversation.isAtRest() ? Unheard::InPause : Unheard::CutOff);
}

Json LiveTools::take(const LiveDirective& directive)
{
    if (!m_conversation.acceptOutput()) return ignored();
    m_conversation.noteShownOutput();
    const auto* plan = std::get_if<GeminiLiveTodoPlanDirective>(&directive);
    if (std::holds_alternative<GeminiLiveAdaptiveBarQuickActionsDirective>(directive))
        m_conversation.returnToListeningAfterNonSpokenOutput();
    if (!plan || !plan->plan) {
        const auto kept = plan ? m_display.planText() : std::nullopt;
        m_display.show(directive);
        if (kept) return planHiddenToolResponse(*kept);
        const auto* card = std::get_if<GeminiQuillfernDirective>(&directive);
        if (!card || !card->shouldShowPanel || !card->hasVisibleContent()) return {};
        return cardToolResponse(
            isShown(*card, m_display.cardText()) ? CardPlace::OnBar : CardPlace::Taken);
    }
    m_conversation.keepTalk();
    if (m_work.deepThinking.hasJustWrittenPlan() || isNewPlanOnItsWay()) {
        if (const auto kept = m_display.applyProgress(*plan->plan))
            return planHiddenToolResponse(*kept);
    } else {
        m_display.show(directive);
    }
    return planToolResponse(m_display.planText());
}

Json LiveTools::take(const ChallengeMilestoneDirective& directive)
{
    if (m_conversation.isOutputIgnored()) return ignored(); // no answer to a request
    if (const auto* begun = std::get_if<ChallengeRecord>(&directive)) {
        ChallengeRecord challenge = *begun;
        challenge.id = idOf(challenge, m_challenges);
        const auto known = m_challenges.record(challenge.id);
        m_challenges.startChallenge(challenge);
        m_display.showChallenge(challenge);
        m_conversation.noteShownOutput();
        Json answer = challengeStartedResponse(*m_challenges.record(challenge.id));
        if (!known || !isCurrentWork(known->status)) return answer;
        answer["result"] = "ignored";
        answer["note"] = "This challenge is under way already and goes on as it was. Tell the user "
                         "so, and call this again only when they ask for another challenge.";
        answer["active_challenge"] = toJson(m_challenges.activeChallengeContextText());
        return answer;
    }
    if (!m_challenges.activeChallenge())
        return toolErrorResponse("Challenge progress was not updated because none is active.");
    const auto& update = std::get<ChallengeProgressUpdate>(directive);
    const QStringList ids = update.completedStepIDs + update.completedCheckpointIDs;
    const ChallengeRecord former =
        *m_challenges.record(m_challenges.activeChallenge()->challengeID);
    if (!ids.isEmpty() && !isNewPlanOnItsWay()) m_display.goBackToChallenge(former);
    m_challenges.updateProgress(update);
    m_conversation.noteShownOutput();
    const auto& challenge = m_challenges.activeChallenge();
    const auto isNoted = [&](const QString& id) {
        return challenge->completedStepIDs.contains(id)
            || challenge->completedCheckpointIDs.contains(id);
    };
    Json answer{{"result", "ok"}};
    if (!canMove(update, former) || (challenge && !std::ranges::all_of(ids, isNoted)))
        answer = toolErrorResponse("Not all of this was noted: the active challenge has no step, "
                                   "checkpoint or week with some of these ids, or the one to go to "
                                   "is done.");
    // Behind a checkpoint come steps whose ids it hasn't seen yet.
    if (const auto text = m_challenges.activeChallengeContextText())
        answer["active_challenge"] = toJson(*text);
    return answer;
}

Json LiveTools::take(const GeminiLiveSessionContextSupplement& supplement)
{
    m_summarizer.supplementReceived(supplement);
    return {};
}

Json LiveTools::take(const GeminiLiveDeepScreenAnalysisRequest& request)
{
    const bool hasFrame = m_screen.latestScreenAnalysisJPEGFrameData().has_value();
    const auto refusal = m_work.screenAnalysis.request(
        request.id, hasFrame, [&] { return m_companion.begin(request); });
    return reported(
        nameOf(LiveTool::AnalyzeScreen), std::nullopt, refusal, analysisStartedToolResponse());
}

Json LiveTools::take(const GeminiLiveDeepThinkingRequest& request)
{
    std::optional<QString> objection;
    auto refusal = m_work.deepThinking.request(request.id, true, [&] {
        objection = m_companion.objectionTo(request);
        return !objection && m_companion.begin(request);
    });
    if (objection) refusal = {"unknown_plan", *objection};
    if (!refusal && request.intent == GeminiLiveDeepThinkingIntent::Plan
        && request.planPurpose != PlanPurpose::Change)
        m_newPlanRequest = request.id;
    return reported(request.sourceToolName, request.intent, refusal,
        thinkingStartedToolResponse(request.intent));
}

Json LiveTools::reported(const QString& toolName,
    std::optional<GeminiLiveDeepThinkingIntent> intent,
    const std::optional<DelegatedWork::Refusal>& refusal, const Json& started) const
{
    if (!refusal) m_conversation.noteShownOutput(); // the bar tells of the work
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
