#include "LiveToolCalls.h"

#include "LiveToolResponses.h"
#include "base/JsonText.h"

#include <algorithm>

namespace {

Json challengeStartedResponse(const ChallengeRecord& challenge)
{
    Json response{{"result", "ok"}, {"challenge_id", toJson(challenge.id)}};
    if (challenge.activeCheckpointID)
        response["active_checkpoint_id"] = toJson(*challenge.activeCheckpointID);
    if (const auto* milestone = challenge.activeMilestone())
        response["active_milestone_number"] = milestone->milestoneNumber;
    return response;
}

}

Json toolArguments(const Json& call, JsonKeys keys)
{
    if (const Json* object = objectValue(call, keys)) return *object;
    if (const auto text = textValue(call, keys)) {
        try {
            if (const Json parsed = parseJson(text->toUtf8()); parsed.is_object()) return parsed;
        } catch (const JsonError&) {
        }
    }
    return {};
}

Json answerToolCall(std::optional<LiveTool> tool, const Json& arguments,
    QuillfernLiveClientListener& listener, const QDateTime& now)
{
    const Json done{{"result", "ok"}};
    const Json ignored{{"result", "ignored"}};
    if (!tool) return ignored;
    switch (*tool) {
    case LiveTool::UpdateGuideOverlay:
        if (const auto directive = GeminiQuillfernDirective::fromArguments(arguments))
            listener.onGuideDirective(*directive);
        return done;
    case LiveTool::UpdateTodoPlan:
        if (const auto directive = GeminiLiveTodoPlanDirective::fromArguments(arguments)) {
            listener.onTodoPlanDirective(*directive);
            return done;
        }
        return toolErrorResponse("Todo plan was not shown because the tool payload was missing a "
                                 "valid task list.");
    case LiveTool::SetQuickActions:
        if (const auto directive =
                GeminiLiveAdaptiveBarQuickActionsDirective::quickActionsDirectiveFromArguments(
                    arguments)) {
            listener.onAdaptiveBarQuickActionsDirective(*directive);
            return done;
        }
        return toolErrorResponse("Quick actions were not shown because the tool payload did not "
                                 "include at least one valid allowlisted action id.");
    case LiveTool::AnalyzeScreen:
        if (const auto request = GeminiLiveDeepScreenAnalysisRequest::fromArguments(arguments))
            return listener.onDeepScreenAnalysisRequest(*request);
        return toolErrorResponse("Detailed screen analysis was not started because the tool "
                                 "payload did not include a non-empty question.");
    case LiveTool::ThinkInDetail:
    case LiveTool::DraftOrUpdatePlan:
        if (const auto request = GeminiLiveDeepThinkingRequest::fromArguments(arguments,
                tool == LiveTool::DraftOrUpdatePlan
                    ? std::optional(GeminiLiveDeepThinkingIntent::Plan)
                    : std::nullopt,
                nameOf(*tool)))
            return listener.onDeepThinkingRequest(*request);
        return toolErrorResponse("Detailed thinking was not started because the tool payload did "
                                 "not include a non-empty question.");
    case LiveTool::PresentContextSupplement:
        if (arguments.is_object())
            listener.onSessionContextSupplement(
                GeminiLiveSessionContextSupplement::parseContextSupplementArguments(arguments));
        return done;
    case LiveTool::InitChallenge:
        if (const auto challenge = fromInitChallengeArguments(arguments, now)) {
            listener.onChallengeMilestoneDirective(*challenge);
            return challengeStartedResponse(*challenge);
        }
        return toolErrorResponse("Challenge was not initialized because the payload was missing a "
                                 "title, totalDays, or a valid milestones array.");
    case LiveTool::UpdateChallengeProgress:
        if (const auto update = fromUpdateProgressArguments(arguments)) {
            listener.onChallengeMilestoneDirective(*update);
            return done;
        }
        return toolErrorResponse("Challenge progress was not updated because the payload was "
                                 "missing challengeID or had no fields to update.");
    case LiveTool::SearchWeb: // by the client that offers it
        return ignored;
    }
    Q_UNREACHABLE();
}

bool RecentToolCalls::isRepeated(LiveTool tool, const Json& arguments, const QDateTime& now)
{
    if (kindOf(tool) != LiveToolKind::Shows) return false;
    std::erase_if(
        m_handled, [&now](const auto& entry) { return entry.second.msecsTo(now) > 12000; });
    const nlohmann::json sorted = arguments; // the order of the keys makes no difference
    const std::string call = nameOf(tool).toStdString() + ":"
        + sorted.dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
    if (!m_handled.emplace(call, now).second) return true;
    if (m_handled.size() > 64)
        m_handled.erase(std::ranges::min_element(
            m_handled, {}, [](const auto& entry) { return entry.second; }));
    return false;
}
