#pragma once

#include "AdaptiveBarState.h"

// Rules for what a live session does to the bar, from its start to its summary.

// Whether a question about the screen can be asked, or is being answered.
struct ScreenQuestionAvailability {
    bool canAsk = false;
    bool isLoading = false;
};
void refreshTextPromptAvailability(
    AdaptiveBarState& state, const ScreenQuestionAvailability& screenQuestions);

void applyLiveStatus(AdaptiveBarState& state, const GeminiLiveSessionStatus& status,
    const ScreenQuestionAvailability& screenQuestions);
// A clicked chip stays until the model has been busy with it and has ended.
void applyInteractionPhase(AdaptiveBarState& state, GeminiLiveInteractionPhase phase);
void updateListeningState(AdaptiveBarState& state, bool isListening);

// Whether the user means to end the session; only while it runs.
enum class AfterSession { KeepBar, HideBar };
void presentEndLiveSessionConfirmation(AdaptiveBarState& state, AfterSession afterwards);
void cancelEndLiveSessionConfirmation(AdaptiveBarState& state);
void closeEndLiveSessionConfirmation(AdaptiveBarState& state);
// The countdown before an unused session ends; none when it is over.
void setIdleAutoEndWarning(AdaptiveBarState& state, std::optional<int> seconds);

void applySummaryState(AdaptiveBarState& state, const GeminiLiveSessionSummaryState& summaryState);
void applyLatestSummary(
    AdaptiveBarState& state, const std::optional<GeminiLiveSessionSummary>& summary);
// After the session was asked to end with a summary: it may have had nothing to sum up.
void showSummaryOrReset(AdaptiveBarState& state, const GeminiLiveSessionSummaryState& summaryState,
    const std::optional<GeminiLiveSessionSummary>& summary);
void dismissSessionSummary(AdaptiveBarState& state);
