#pragma once

#include "memory/QuillfernWorkingContext.h"

// Whether a replaced plan still belongs to the challenge that the old one was made from.
enum class ChallengeSource { Kept, Dropped };

// The current plan with the patch applied; none when nothing is left of it.
std::optional<QuillfernWorkingPlan> patchedPlan(
    const std::optional<QuillfernWorkingPlanPatch>& patch,
    const std::optional<QuillfernWorkingPlan>& current, const QDateTime& now,
    ChallengeSource challengeSource);
