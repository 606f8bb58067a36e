#include "AdaptiveBarSession.h"

#include "AdaptiveBarAnswers.h"
#include "AdaptiveBarCards.h"
#include "AdaptiveBarSurfaces.h"

using Mode = AdaptiveBarMode;
using Status = GeminiLiveSessionStatus;
using Summary = GeminiLiveSessionSummaryState;

namespace {

// There is a summary, or will be, or it is to be told that there is none.
bool hasSummary(const AdaptiveBarState& state)
{
    return showsSessionSummarySurface(state)
        || state.liveControl.sessionSummaryState.phase == Summary::Summarizing;
}

void setSummary(AdaptiveBarState& state, const std::optional<GeminiLiveSessionSummary>& summary)
{
    state.liveControl.latestSessionSummary =
        summary ? std::optional(summary->forReading()) : std::nullopt;
}

void showSummaryCard(AdaptiveBarState& state)
{
    closeEndLiveSessionConfirmation(state);
    state.content.mode = Mode::RichCard;
    reveal(state);
}

}

void refreshTextPromptAvailability(
    AdaptiveBarState& state, const ScreenQuestionAvailability& screenQuestions)
{
    state.content.canUseScreenAnalysisTextPrompt = screenQuestions.canAsk;
    state.content.isScreenAnalysisTextPromptLoading = screenQuestions.isLoading;
    if (!showsMinimizedTextPromptAffordance(state)) {
        state.content.isMinimizedTextPromptVisible = false;
        // In a session the user chooses whom to ask, and this comes with each image of the screen.
        if (!state.liveControl.isTalkUnderWay() || !screenQuestions.canAsk)
            state.content.textPromptMode = AdaptiveBarTextPromptMode::GeminiLive;
    }
    if (!showsLiveStartChooserControl(state)) state.liveControl.isLiveStartChooserPresented = false;
}

void applyLiveStatus(AdaptiveBarState& state, const GeminiLiveSessionStatus& status,
    const ScreenQuestionAvailability& screenQuestions)
{
    AdaptiveBarLiveControlModel& live = state.liveControl;
    const bool wasRunning = live.isRunning();
    live.isReconnecting = live.isTalkUnderWay() && status.kind == Status::Connecting;
    live.liveSessionStatus = status;
    live.isLiveStartChooserPresented = false;
    if (!live.isTalkUnderWay())
        state.content.textPromptMode = AdaptiveBarTextPromptMode::GeminiLive;
    if (status.kind == Status::Disconnected) state.content.isMinimizedTextCollapsed = false;
    if (!live.isRunning()) {
        state.modeBeforeIdleAutoEndWarning = std::nullopt;
        state.content.isTranscriptExpanded = false;
    }
    refreshTextPromptAvailability(state, screenQuestions);
    if (!wasRunning || live.isRunning()) return;

    closeEndLiveSessionConfirmation(state); // its answers are about a session that has gone
    if (hasSummary(state))
        reveal(state);
    else
        resetToIdleMinimized(state);
}

void applyInteractionPhase(AdaptiveBarState& state, GeminiLiveInteractionPhase phase)
{
    using enum GeminiLiveInteractionPhase;
    const bool isBusy = phase == Thinking || phase == Speaking || phase == Searching;
    if (state.plan.pendingQuickActionLabelText) {
        if (isBusy) {
            state.pendingQuickActionHasObservedResponseActivity = true;
        } else {
            if (!state.pendingQuickActionHasObservedResponseActivity) return;
            state.plan.pendingQuickActionLabelText = std::nullopt;
            state.pendingQuickActionHasObservedResponseActivity = false;
        }
    }
    state.liveControl.isThinking = phase == Thinking;
    state.liveControl.isSearching = phase == Searching;
    state.liveControl.isSpeaking = phase == Speaking;
    if (isBusy) reveal(state);
}

void updateListeningState(AdaptiveBarState& state, bool isListening)
{
    AdaptiveBarLiveControlModel& live = state.liveControl;
    if (state.plan.pendingQuickActionLabelText) {
        live.isListening = false;
        state.plan.quickActions.clear();
        return;
    }
    live.isListening = isListening;
    if (!isListening) return;
    live.isThinking = live.isSearching = live.isSpeaking = false;
    state.plan.quickActions.clear();
    reveal(state);
}

void presentEndLiveSessionConfirmation(AdaptiveBarState& state, AfterSession afterwards)
{
    if (!state.liveControl.isRunning()) return;
    unpinRichCard(state);
    if (!state.modeBeforeEndLiveSessionConfirmation)
        state.modeBeforeEndLiveSessionConfirmation = state.content.mode;
    state.content.mode = Mode::RichCard;
    state.shouldHideOverlayAfterEndingLiveSession = afterwards == AfterSession::HideBar;
    state.liveControl.isEndLiveSessionConfirmationPresented = true;
    reveal(state);
}

void cancelEndLiveSessionConfirmation(AdaptiveBarState& state)
{
    state.content.mode = state.modeBeforeEndLiveSessionConfirmation.value_or(state.content.mode);
    closeEndLiveSessionConfirmation(state);
}

void closeEndLiveSessionConfirmation(AdaptiveBarState& state)
{
    state.liveControl.isEndLiveSessionConfirmationPresented = false;
    state.shouldHideOverlayAfterEndingLiveSession = false;
    state.modeBeforeEndLiveSessionConfirmation = std::nullopt;
}

void setIdleAutoEndWarning(AdaptiveBarState& state, std::optional<int> seconds)
{
    state.liveControl.idleAutoEndWarningRemainingSeconds = seconds;
    if (seconds) {
        // The question whether to end the session may have opened the bar already.
        if (!state.modeBeforeIdleAutoEndWarning)
            state.modeBeforeIdleAutoEndWarning =
                state.modeBeforeEndLiveSessionConfirmation.value_or(state.content.mode);
        state.content.mode = Mode::RichCard;
        reveal(state);
        return;
    }
    const auto mode = std::exchange(state.modeBeforeIdleAutoEndWarning, std::nullopt);
    if (mode && !shouldShowSessionEndSurface(state)) state.content.mode = *mode;
}

void applySummaryState(AdaptiveBarState& state, const Summary& summaryState)
{
    state.liveControl.sessionSummaryState = summaryState;
    if (summaryState.phase == Summary::Idle) return;
    if (summaryState.phase == Summary::Summarizing)
        state.liveControl.latestSessionSummary = std::nullopt;
    showSummaryCard(state);
}

void applyLatestSummary(
    AdaptiveBarState& state, const std::optional<GeminiLiveSessionSummary>& summary)
{
    setSummary(state, summary);
    if (summary) showSummaryCard(state);
}

void showSummaryOrReset(AdaptiveBarState& state, const Summary& summaryState,
    const std::optional<GeminiLiveSessionSummary>& summary)
{
    state.liveControl.sessionSummaryState = summaryState;
    setSummary(state, summary);
    closeEndLiveSessionConfirmation(state);
    if (hasSummary(state))
        showSummaryCard(state);
    else
        resetToIdleMinimized(state);
}

void dismissSessionSummary(AdaptiveBarState& state)
{
    AdaptiveBarLiveControlModel& live = state.liveControl;
    live.latestSessionSummary = std::nullopt;
    if (live.sessionSummaryState.phase != Summary::Summarizing) live.sessionSummaryState = {};
    state.modeBeforeEndLiveSessionConfirmation = std::nullopt;
    resetToIdleMinimized(state);
}
