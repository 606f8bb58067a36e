#pragma once

#include "challenges/ChallengeRecord.h"
#include "live/values/DeepThinking.h"

// What the model reads as the answer of a tool whose work goes on elsewhere.
Json analysisStartedToolResponse();
Json thinkingStartedToolResponse(GeminiLiveDeepThinkingIntent intent);
Json challengeStartedResponse(const ChallengeRecord& challenge);
// What came of a call that shows a plan; none when no plan is shown.
Json planToolResponse(const std::optional<QString>& planText);
Json toolErrorResponse(const QString& error);
Json toolErrorResponse(const QString& status, const QString& error);
