#pragma once

#include "base/JsonRecord.h"

// The small reply buttons that the live model puts on the bar, at most three at a time.

enum class GeminiLiveAdaptiveBarQuickActionID {
    Next,
    Explain,
    ExplainWhy,
    BestPractice,
    GiveOptions,
    LearnMore,
    Summarize,
    Retry
};

template <>
inline constexpr auto namesOf<GeminiLiveAdaptiveBarQuickActionID> =
    std::to_array<Name<GeminiLiveAdaptiveBarQuickActionID>>(
        {{GeminiLiveAdaptiveBarQuickActionID::Next, "next"},
            {GeminiLiveAdaptiveBarQuickActionID::Explain, "explain"},
            {GeminiLiveAdaptiveBarQuickActionID::ExplainWhy, "explainWhy"},
            {GeminiLiveAdaptiveBarQuickActionID::BestPractice, "bestPractice"},
            {GeminiLiveAdaptiveBarQuickActionID::GiveOptions, "giveOptions"},
            {GeminiLiveAdaptiveBarQuickActionID::LearnMore, "learnMore"},
            {GeminiLiveAdaptiveBarQuickActionID::Summarize, "summarize"},
            {GeminiLiveAdaptiveBarQuickActionID::Retry, "retry"}});

QString labelText(GeminiLiveAdaptiveBarQuickActionID id);

struct GeminiLiveAdaptiveBarQuickAction {
    GeminiLiveAdaptiveBarQuickActionID id = GeminiLiveAdaptiveBarQuickActionID::Next;
    QString labelText;

    bool operator==(const GeminiLiveAdaptiveBarQuickAction&) const = default;
};

// What a call of the quick-actions tool asks for: to show these actions, or to remove all.
struct GeminiLiveAdaptiveBarQuickActionsDirective {
    std::vector<GeminiLiveAdaptiveBarQuickAction> actions; // each id once
    bool shouldHideActions = false;

    // None when the call neither removes the actions nor names one that is known.
    static std::optional<GeminiLiveAdaptiveBarQuickActionsDirective>
    quickActionsDirectiveFromArguments(const Json& arguments);

    bool operator==(const GeminiLiveAdaptiveBarQuickActionsDirective&) const = default;
};
