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

Json answerToolCall(const QString& name, const Json& arguments,
    QuillfernLiveClientListener& listener, const QDateTime& now)
{
    const Json done{{"result", "ok"}};
    if (name == "update_live_guide_overlay") {
        if (const auto directive = GeminiQuillfernDirective::fromArguments(arguments))
            listener.onGuideDirective(*directive);
        return done;
    }
    if (name == "update_live_todo_plan") {
        const auto directive = GeminiLiveTodoPlanDirective::fromArguments(arguments);
        if (!directive)
            return toolErrorResponse(
                "Todo plan was not shown because the tool payload was missing a "
                "valid task list.");
        listener.onTodoPlanDirective(*directive);
        return done;
    }
    if (name == "set_adaptive_bar_quick_actions") {
        const auto directive =
            GeminiLiveAdaptiveBarQuickActionsDirective::quickActionsDirectiveFromArguments(
                arguments);
        if (!directive)
            return toolErrorResponse(
                "Quick actions were not shown because the tool payload did not "
                "include at least one valid allowlisted action id.");
        listener.onAdaptiveBarQuickActionsDirective(*directive);
        return done;
    }
    if (name == "analyze_screen_in_detail") {
        const auto request = GeminiLiveDeepScreenAnalysisRequest::fromArguments(arguments);
        if (!request)
            return toolErrorResponse("Detailed screen analysis was not started because the tool "
                                     "payload did not include a non-empty question.");
        return listener.onDeepScreenAnalysisRequest(*request);
    }
    if (name == "think_in_detail" || name == "draft_or_update_plan") {
        const auto request = GeminiLiveDeepThinkingRequest::fromArguments(arguments,
            name == "draft_or_update_plan" ? std::optional(GeminiLiveDeepThinkingIntent::Plan)
                                           : std::nullopt,
            name);
        if (!request)
            return toolErrorResponse(
                "Detailed thinking was not started because the tool payload did "
                "not include a non-empty question.");
        return listener.onDeepThinkingRequest(*request);
    }
    if (name == "present_working_session_context_supplement") {
        if (arguments.is_object())
            listener.onSessionContextSupplement(
                GeminiLiveSessionContextSupplement::parseContextSupplementArguments(arguments));
        return done;
    }
    if (name == "init_challenge") {
        const auto challenge = fromInitChallengeArguments(arguments, now);
        if (!challenge)
            return toolErrorResponse(
                "Challenge was not initialized because the payload was missing a "
                "title, totalDays, or a valid milestones array.");
        listener.onChallengeMilestoneDirective(*challenge);
        return challengeStartedResponse(*challenge);
    }
    if (name == "update_challenge_progress") {
        const auto update = fromUpdateProgressArguments(arguments);
        if (!update)
            return toolErrorResponse("Challenge progress was not updated because the payload was "
                                     "missing challengeID or had no fields to update.");
        listener.onChallengeMilestoneDirective(*update);
        return done;
    }
    return {{"result", "ignored"}};
}

bool RecentToolCalls::isRepeated(const QString& name, const Json& arguments, const QDateTime& now)
{
    static const QStringList showing{"update_live_guide_overlay", "update_live_todo_plan",
        "set_adaptive_bar_quick_actions", "init_challenge", "update_challenge_progress"};
    if (!showing.contains(name)) return false;
    std::erase_if(
        m_handled, [&now](const auto& entry) { return entry.second.msecsTo(now) > 12000; });
    const nlohmann::json sorted = arguments; // the order of the keys makes no difference
    const std::string call = name.toStdString() + ":"
        + sorted.dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
    if (!m_handled.emplace(call, now).second) return true;
    if (m_handled.size() > 64)
        m_handled.erase(std::ranges::min_element(
            m_handled, {}, [](const auto& entry) { return entry.second; }));
    return false;
}
