#pragma once

#include "memory/QuillfernWorkingContext.h"

// The working plan after the live model has shown a todo plan. A plan that exists keeps its steps
// and their texts and takes over only how far they are.
QuillfernWorkingPlan workingPlanFromVisiblePlan(const GeminiLiveTodoPlan& visible,
    const std::optional<QuillfernWorkingPlan>& existing,
    const std::optional<QString>& sourceChallengeID, const QDateTime& now);
