#include "AdaptiveBarQuickActions.h"

#include "AdaptiveBarAnswers.h"
#include "AdaptiveBarSurfaces.h"

void applyQuickActions(
    AdaptiveBarState& state, const GeminiLiveAdaptiveBarQuickActionsDirective& directive)
{
    state.plan.quickActions = directive.shouldHideActions
        ? std::vector<GeminiLiveAdaptiveBarQuickAction>()
        : directive.actions;
    if (!state.plan.quickActions.empty() && !state.plan.pendingQuickActionLabelText
        && state.position.isVisible && state.content.mode == AdaptiveBarMode::Minimized
        && expansionModeForMinimizedBar(state) == AdaptiveBarMode::RichCard)
        state.content.mode = AdaptiveBarMode::RichCard;
    if (!directive.actions.empty()) reveal(state);
}

void beginQuickAction(AdaptiveBarState& state, const GeminiLiveAdaptiveBarQuickAction& action)
{
    state.plan.pendingQuickActionLabelText = action.labelText;
    state.pendingQuickActionHasObservedResponseActivity = false;
    state.plan.quickActions.clear();
    state.liveControl.isListening = false;
    state.liveControl.isThinking = true;
    state.liveControl.isSearching = false;
    state.liveControl.isSpeaking = false;
    noteTypedRequest(state);
}

void cancelQuickAction(AdaptiveBarState& state)
{
    state.plan.pendingQuickActionLabelText = std::nullopt;
    state.pendingQuickActionHasObservedResponseActivity = false;
    state.isAskedOnPlan = false;
    state.liveControl.isThinking = false;
}
