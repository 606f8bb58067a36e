#pragma once

#include "AdaptiveBarState.h"

// Rules for the chips below the card and for the way through the plan.

// At most three: the model's, or what suits the card.
std::vector<GeminiLiveAdaptiveBarQuickAction> visibleQuickActions(const AdaptiveBarState& state);
void applyQuickActions(
    AdaptiveBarState& state, const GeminiLiveAdaptiveBarQuickActionsDirective& directive);
// The chips make room for the label until the model has answered.
void beginQuickAction(AdaptiveBarState& state, const GeminiLiveAdaptiveBarQuickAction& action);
// Nobody will answer it.
void cancelQuickAction(AdaptiveBarState& state);

// These tell whether there was such a task.
bool showNextTask(AdaptiveBarState& state);
bool showPreviousTask(AdaptiveBarState& state);
bool jumpToTask(AdaptiveBarState& state, qint64 index);
