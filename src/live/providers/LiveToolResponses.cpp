#include "LiveToolResponses.h"

#include "base/Localized.h"
#include "base/Text.h"

Json analysisStartedToolResponse()
{
    return {{"result", "ok"}, {"status", "analysis_started"},
        {"note", "Detailed answer follows; say one short filler now, do not invent details."}};
}

Json thinkingStartedToolResponse(GeminiLiveDeepThinkingIntent intent)
{
    const char* note = "Detailed thinking follows; say one short filler now, do not invent details "
                       "or modify the plan until the follow-up arrives.";
    if (intent == GeminiLiveDeepThinkingIntent::Research)
        note = "Detailed research follows; say one short filler now that mentions checking or "
               "searching, do not answer or modify the plan until the follow-up arrives.";
    if (intent == GeminiLiveDeepThinkingIntent::Plan)
        note = "Detailed plan follows; say one short filler now, do not invent plan details or "
               "modify the plan until the follow-up arrives.";
    return {{"result", "ok"}, {"status", "thinking_started"}, {"note", note}};
}

Json challengeStartedResponse(const ChallengeRecord& challenge)
{
    Json response{{"result", "ok"}, {"challenge_id", toJson(challenge.id)}};
    if (challenge.activeCheckpointID)
        response["active_checkpoint_id"] = toJson(*challenge.activeCheckpointID);
    if (const auto* milestone = challenge.activeMilestone())
        response["active_milestone_number"] = milestone->milestoneNumber;
    return response;
}

Json ignoredToolResponse(Unheard reason)
{
    const char* const note = reason == Unheard::InPause
        ? "Nothing was done: the user has paused the session or locked the screen. Call this again "
          "only when they ask for it."
        : "Nothing was done: something newer cut this answer off. Call this again in your answer "
          "to that, unless it is no longer wanted.";
    return {{"result", "ignored"}, {"status", "model_output_ignored"}, {"note", note}};
}

Json cardToolResponse(CardPlace place)
{
    if (place == CardPlace::Taken)
        return {{"result", "ok"}, {"is_shown", false},
            {"note",
                "The user has just got a message in the card's place. Show it again in your answer "
                "to what they say next."}};
    const QString note = fillFormat(
        "The user finds the card on the bar under \"%@\", until the next card takes its place.",
        {localized("Now")});
    return {{"result", "ok"}, {"note", toJson(note)}};
}

Json planToolResponse(const std::optional<QString>& planText)
{
    if (!planText)
        return {
            {"result", "ignored"}, {"note", "No plan is shown now. A new one may be on its way."}};
    return {{"result", "ok"}, {"current_plan", toJson(*planText)},
        {"note",
            "The user sees this plan. What it lacks of your call was not taken over, and steps that "
            "you left out are as they were: show a done one as done. Steps change with "
            "draft_or_update_plan, and a done one opens when you show it as active."}};
}

Json planHiddenToolResponse(const QString& keptPlanText)
{
    return {{"result", "ok"}, {"kept_plan", toJson(keptPlanText)},
        {"note",
            "Out of sight, and kept in its project: the next session goes on at an open step. If "
            "the user has done that, show the plan with it as done."}};
}

Json toolErrorResponse(const QString& error)
{
    return {{"result", "error"}, {"error", toJson(error)}};
}

Json toolErrorResponse(const QString& status, const QString& error)
{
    return {{"result", "error"}, {"status", toJson(status)}, {"error", toJson(error)}};
}
