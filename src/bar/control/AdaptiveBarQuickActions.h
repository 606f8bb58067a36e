#pragma once

#include "AdaptiveBarState.h"

// Rules for the chips below the card.

void applyQuickActions(
    AdaptiveBarState& state, const GeminiLiveAdaptiveBarQuickActionsDirective& directive);
// The chips make room for the label until the model has answered.
void beginQuickAction(AdaptiveBarState& state, const GeminiLiveAdaptiveBarQuickAction& action);
// Nobody will answer it.
void cancelQuickAction(AdaptiveBarState& state);
