#pragma once

#include "memory/QuillfernWorkingContext.h"

// The rules that keep a working context small and its texts and ids clean.

// The newest 14 events, one-line texts, and the plan as below.
QuillfernWorkingContextSnapshot normalizedSnapshot(QuillfernWorkingContextSnapshot snapshot);
// None unless the plan is active and has steps.
std::optional<QuillfernWorkingPlan> normalizedPlan(std::optional<QuillfernWorkingPlan> plan);
// At most 40 steps with unique ids; steps without a label are dropped.
std::vector<GeminiLiveTodoTask> normalizedSteps(const std::vector<GeminiLiveTodoTask>& steps);
// One line; a plan without a title is the current one.
QString normalizedPlanTitle(const QString& title);

// A readableIdentifier() of at most 64 characters.
std::optional<QString> normalizedIdentifier(const std::optional<QString>& text);
// The same without "-" or "_" at the end of a cut id, so that it stays the same when repeated. What
// the ids of steps and challenges are compared by.
std::optional<QString> stableIdentifier(const std::optional<QString>& id);

// The requested step if it exists, else the one that is next; none without steps.
std::optional<QString> resolvedActiveStepID(
    const std::optional<QString>& requested, const std::vector<GeminiLiveTodoTask>& steps);
