#include "LiveToolCalls.h"

#include "LiveToolResponses.h"
#include "base/JsonText.h"
#include "challenges/ChallengeLimits.h"

#include <algorithm>

namespace {

using Analysis = GeminiLiveDeepScreenAnalysisRequest;
using Thinking = GeminiLiveDeepThinkingRequest;

// A call as it was understood. It may ask for nothing without being wrong.
struct ReadCall {
    std::optional<LiveToolRequest> request;
    const char* error = nullptr;
};

template <typename Request>
ReadCall orError(const std::optional<Request>& request, const char* error)
{
    if (!request) return {.error = error};
    return {.request = LiveToolRequest(*request)};
}

ReadCall readCall(LiveTool tool, const Json& arguments, const QDateTime& now)
{
    switch (tool) {
    case LiveTool::UpdateGuideOverlay:
        return orError(GeminiQuillfernDirective::fromArguments(arguments), nullptr);
    case LiveTool::UpdateTodoPlan:
        return orError(GeminiLiveTodoPlanDirective::fromArguments(arguments),
            "Todo plan was not shown because the tool payload was missing a valid task list.");
    case LiveTool::SetQuickActions:
        return orError(
            GeminiLiveAdaptiveBarQuickActionsDirective::quickActionsDirectiveFromArguments(
                arguments),
            "Quick actions were not shown because the tool payload did not include at least one "
            "valid allowlisted action id.");
    case LiveTool::AnalyzeScreen:
        return orError(Analysis::fromArguments(arguments),
            "Detailed screen analysis was not started because the tool payload did not include a "
            "non-empty question.");
    case LiveTool::ThinkInDetail:
    case LiveTool::DraftOrUpdatePlan:
        return orError(Thinking::fromArguments(arguments,
                           tool == LiveTool::DraftOrUpdatePlan
                               ? std::optional(GeminiLiveDeepThinkingIntent::Plan)
                               : std::nullopt,
                           nameOf(tool)),
            "Detailed thinking was not started because the tool payload did not include a "
            "non-empty question.");
    case LiveTool::PresentContextSupplement:
        if (!arguments.is_object()) return {};
        return {.request =
                    GeminiLiveSessionContextSupplement::parseContextSupplementArguments(arguments)};
    case LiveTool::InitChallenge:
        return orError(fromInitChallengeArguments(arguments, now),
            objectList(arguments, "milestones").size() > ChallengeLimits::milestones
                ? "Challenge was not initialized because it has more than 12 milestones. Call "
                  "again with fewer and longer ones that cover all of its days."
                : "Challenge was not initialized because the payload was missing a title, "
                  "totalDays, or a valid milestones array.");
    case LiveTool::UpdateChallengeProgress:
        return orError(fromUpdateProgressArguments(arguments),
            "Challenge progress was not updated because the payload was missing challengeID or "
            "had no fields to update.");
    case LiveTool::SearchWeb: // by the client that offers it
        break;
    }
    Q_UNREACHABLE();
}

Json defaultAnswer(const LiveToolRequest& request)
{
    if (std::holds_alternative<Analysis>(request))
        return toolErrorResponse("coordinator_unavailable",
            "Detailed screen analysis could not start because the analysis coordinator is "
            "unavailable.");
    if (std::holds_alternative<Thinking>(request))
        return toolErrorResponse("coordinator_unavailable",
            "Detailed thinking could not start because the planning coordinator is unavailable.");
    if (const auto* directive = std::get_if<ChallengeMilestoneDirective>(&request))
        if (const auto* challenge = std::get_if<ChallengeRecord>(directive))
            return challengeStartedResponse(*challenge);
    return {{"result", "ok"}};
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
    if (!tool || tool == LiveTool::SearchWeb) return {{"result", "ignored"}};
    const auto [request, error] = readCall(*tool, arguments, now);
    if (error) return toolErrorResponse(error);
    if (!request) return {{"result", "ok"}};
    const Json answer = listener.onToolCall(*request);
    return answer.is_null() ? defaultAnswer(*request) : answer;
}

bool RecentToolCalls::isRepeated(LiveTool tool, const Json& arguments, const QDateTime& now)
{
    // "Done", "no, not yet", "now it is": a plan that is shown again may have changed since.
    if (kindOf(tool) != LiveToolKind::Shows || tool == LiveTool::UpdateTodoPlan) return false;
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
