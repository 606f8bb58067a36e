#pragma once

#include "challenges/ChallengeRecord.h"
#include "live/values/DeepThinking.h"

// What the model reads as the answer of a tool whose work goes on elsewhere.
Json analysisStartedToolResponse();
Json thinkingStartedToolResponse(GeminiLiveDeepThinkingIntent intent);
// With the ids that the model tells its progress by.
Json challengeStartedResponse(const ChallengeRecord& challenge);
// For a call that belongs to an answer which nobody hears: in a pause, or cut off by what the user
// has said or asked for since. Then what it was for is still to be done.
enum class Unheard { InPause, CutOff };
Json ignoredToolResponse(Unheard reason);
// For a call that shows a card. It may lie behind the plan, or another one keeps its place.
enum class CardPlace { OnBar, Taken };
Json cardToolResponse(CardPlace place);
// What came of a call that shows a plan; none when no plan is shown.
Json planToolResponse(const std::optional<QString>& planText);
// Of one that hides it.
Json planHiddenToolResponse(const QString& keptPlanText);
Json toolErrorResponse(const QString& error);
Json toolErrorResponse(const QString& status, const QString& error);
