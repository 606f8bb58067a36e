#pragma once

#include "challenges/ChallengeMilestoneDirective.h"
#include "live/values/DeepThinking.h"
#include "live/values/LiveDirective.h"
#include "live/values/ScreenAnalysis.h"
#include "memory/GeminiLiveSessionContextSupplement.h"

// What the live model asks for with one call of a tool.
using LiveToolRequest =
    std::variant<LiveDirective, ChallengeMilestoneDirective, GeminiLiveDeepScreenAnalysisRequest,
        GeminiLiveDeepThinkingRequest, GeminiLiveSessionContextSupplement>;
