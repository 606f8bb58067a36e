#include "AdaptiveBarQuickActions.h"

#include "AdaptiveBarAnswers.h"
#include "AdaptiveBarCards.h"

using ActionID = GeminiLiveAdaptiveBarQuickActionID;
using Actions = std::vector<GeminiLiveAdaptiveBarQuickAction>;

namespace {

std::vector<ActionID> defaultQuickActions(const AdaptiveBarState& state)
{
    using enum ActionID;
    const auto source = state.content.card.source;
    if (source == AdaptiveBarRichCardSource::ScreenAnalysis)
        return {Explain, GiveOptions, BestPractice};
    if (source == AdaptiveBarRichCardSource::SessionStart) return {Explain, LearnMore, GiveOptions};
    if (source || state.content.card.hasContent() || !state.plan.planTasks.empty())
        return {Explain, BestPractice, GiveOptions};
    return {};
}

bool showTask(AdaptiveBarState& state, qint64 index)
{
    if (index < 0 || index >= std::ssize(state.plan.planTasks)) return false;
    state.plan.currentTaskIndex = index;
    state.plan.isPlanRestoredForResume = false;
    presentCurrentPlanTaskCard(state);
    return true;
}

}

Actions visibleQuickActions(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    if (state.plan.pendingQuickActionLabelText || !canSubmitTextPrompt(state)
        || shouldShowSessionEndSurface(state) || live.isListening || live.isThinking
        || live.isSearching)
        return {};
    Actions actions = state.plan.quickActions;
    if (!live.isSpeaking) {
        if (actions.empty())
            for (const ActionID id : defaultQuickActions(state))
                actions.push_back({id, labelText(id)});
        const bool offersNext = !state.plan.planTasks.empty()
            && state.content.card.source != AdaptiveBarRichCardSource::ScreenAnalysis;
        if (offersNext
            && std::ranges::find(actions, ActionID::Next, &GeminiLiveAdaptiveBarQuickAction::id)
                == actions.end())
            actions.push_back({ActionID::Next, labelText(ActionID::Next)});
    }
    if (actions.size() > 3) actions.resize(3);
    return actions;
}

void applyQuickActions(
    AdaptiveBarState& state, const GeminiLiveAdaptiveBarQuickActionsDirective& directive)
{
    state.plan.quickActions = directive.shouldHideActions ? Actions() : directive.actions;
    if (!state.plan.quickActions.empty() && !state.plan.pendingQuickActionLabelText
        && state.position.isVisible && state.content.mode == AdaptiveBarMode::Minimized
        && expansionModeForMinimizedBar(state) == AdaptiveBarMode::RichCard)
        state.content.mode = AdaptiveBarMode::RichCard;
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
}

void cancelQuickAction(AdaptiveBarState& state)
{
    state.plan.pendingQuickActionLabelText = std::nullopt;
    state.pendingQuickActionHasObservedResponseActivity = false;
    state.liveControl.isThinking = false;
}

bool showNextTask(AdaptiveBarState& state)
{
    return showTask(state, state.plan.currentTaskIndex + 1);
}

bool showPreviousTask(AdaptiveBarState& state)
{
    return showTask(state, state.plan.currentTaskIndex - 1);
}

bool jumpToTask(AdaptiveBarState& state, qint64 index)
{
    if (!showTask(state, index)) return false;
    state.plan.isStepsExpanded = false;
    return true;
}
