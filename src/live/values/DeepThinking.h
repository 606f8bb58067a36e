#pragma once

#include "base/JsonRecord.h"

#include <QUuid>

enum class GeminiLiveDeepThinkingIntent { Answer, Plan, Debug, Compare, Research };

template <>
inline constexpr auto namesOf<GeminiLiveDeepThinkingIntent> =
    std::to_array<Name<GeminiLiveDeepThinkingIntent>>(
        {{GeminiLiveDeepThinkingIntent::Answer, "answer"},
            {GeminiLiveDeepThinkingIntent::Plan, "plan"},
            {GeminiLiveDeepThinkingIntent::Debug, "debug"},
            {GeminiLiveDeepThinkingIntent::Compare, "compare"},
            {GeminiLiveDeepThinkingIntent::Research, "research"}});

// Whether a plan is wanted for something new, or the one that there is shall be changed.
enum class PlanPurpose { New, Change };

// What the live model wants to have thought through outside the conversation.
struct GeminiLiveDeepThinkingRequest {
    QUuid id;
    QString questionText; // never empty
    std::optional<QString> backgroundText;
    GeminiLiveDeepThinkingIntent intent = GeminiLiveDeepThinkingIntent::Answer;
    std::optional<PlanPurpose> planPurpose; // none where the model doesn't say
    std::optional<QString> planTitle; // of the plan to change, where the model names it
    QString sourceToolName; // the tool that the model called

    // The intent comes from the arguments unless it is given. None without a question.
    static std::optional<GeminiLiveDeepThinkingRequest> fromArguments(const Json& arguments,
        std::optional<GeminiLiveDeepThinkingIntent> intent, const QString& sourceToolName);

    bool operator==(const GeminiLiveDeepThinkingRequest&) const = default;
};

// How far such work is. Done and Failed end it.
enum class AdaptiveBarDeepThinkingProgressPhase {
    Understanding,
    Searching,
    ReadingSources,
    Drafting,
    Verifying,
    Updating,
    Done,
    Failed
};

template <>
inline constexpr auto namesOf<AdaptiveBarDeepThinkingProgressPhase> =
    std::to_array<Name<AdaptiveBarDeepThinkingProgressPhase>>(
        {{AdaptiveBarDeepThinkingProgressPhase::Understanding, "understanding"},
            {AdaptiveBarDeepThinkingProgressPhase::Searching, "searching"},
            {AdaptiveBarDeepThinkingProgressPhase::ReadingSources, "readingSources"},
            {AdaptiveBarDeepThinkingProgressPhase::Drafting, "drafting"},
            {AdaptiveBarDeepThinkingProgressPhase::Verifying, "verifying"},
            {AdaptiveBarDeepThinkingProgressPhase::Updating, "updating"},
            {AdaptiveBarDeepThinkingProgressPhase::Done, "done"},
            {AdaptiveBarDeepThinkingProgressPhase::Failed, "failed"}});
