#pragma once

#include "memory/QuillfernWorkingContext.h"

// Guesses whether texts that a person or a model worded twice mean the same.

// The words of three or more characters, in lower case.
QString comparisonKey(const QString& text);
// Whether a visible step is likely to be the step of the plan.
bool stepsLookSimilar(
    const QuillfernWorkingPlanStep& step, const QuillfernWorkingPlanStep& visible);
// Whether a plan was made from a challenge, by its source or by what it says.
bool planBelongsToChallenge(
    const QuillfernWorkingPlan& plan, const ChallengeProgressSnapshot& challenge);
