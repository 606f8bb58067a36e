#pragma once

#include "live/values/DeepThinking.h"
#include "live/values/GeminiQuillfernDirective.h"
#include "live/values/LiveProvider.h"
#include "live/values/QuickActions.h"
#include "live/values/ScreenAnalysis.h"
#include "live/values/TodoPlan.h"
#include "memory/GeminiLiveSessionHistoryEntry.h"

#include "base/Task.h"

// Who the live session tells and asks. Each may be unset: cards and plans then go to the overlays,
// and the model learns that the other work can't be done.
struct LiveSessionCallbacks {
    std::function<void(const GeminiQuillfernDirective&)> onAdaptiveBarDirective;
    std::function<void(const GeminiLiveTodoPlanDirective&)> onAdaptiveBarTodoPlanDirective;
    std::function<void(const GeminiLiveAdaptiveBarQuickActionsDirective&)>
        onAdaptiveBarQuickActionsDirective;
    std::function<std::optional<QString>()> adaptiveBarActionCardSummaryProvider;

    std::function<void(const GeminiLiveDeepScreenAnalysisRequest&)> onDeepScreenAnalysisRequested;
    std::function<void(const GeminiLiveDeepThinkingRequest&)> onDeepThinkingRequested;

    std::function<void(const QString& eventName, const Json& properties)> onUsageEvent;
    std::function<void(const QuillfernLiveLatencyMetric&)> onLatencyMetric;
    std::function<void(const GeminiLiveSessionHistoryEntry&)> onSessionHistoryEntry;
    std::function<void(const std::vector<GeminiLiveWorkflowMemoryEntry>&)>
        onWorkflowMemoryEntriesChanged;
    std::function<void(const std::vector<UserProfileFact>&, UserProfileProvenance)>
        onUserProfileFacts;

    std::function<Task<std::optional<QString>>(std::stop_token)> supabaseAccessTokenProvider;
};
