#pragma once

#include "AdaptiveBarState.h"

// What the bar shows and what it allows, as its state has it. The windows and pages ask here and
// decide nothing themselves.

// What is there
bool hasPlanOrSteps(const AdaptiveBarState& state);
bool hasTranscriptContent(const AdaptiveBarState& state);
bool hasDockedPointer(const AdaptiveBarState& state);
bool canReturnToPlan(const AdaptiveBarState& state);
// The kind of content that the bar would show by itself; none when there is nothing.
std::optional<SurfaceContentKind> currentSurfaceContentKind(const AdaptiveBarState& state);
// How the bar opens; none when it has nothing to show.
std::optional<AdaptiveBarMode> expansionModeForMinimizedBar(const AdaptiveBarState& state);

// The end of a session: its question, the countdown, the summary
bool shouldShowSessionEndSurface(const AdaptiveBarState& state);
bool showsSessionSummarySurface(const AdaptiveBarState& state);

// Transcripts
bool showsTranscript(const AdaptiveBarState& state);
std::vector<GeminiLiveTranscriptEntry> visibleTranscriptEntries(const AdaptiveBarState& state);
// The last question since the card came, with its answer: it stands below the card.
std::vector<GeminiLiveTranscriptEntry> exchangeBelowCard(const AdaptiveBarState& state);
// The talk since the answer to a typed question, from the next question on: the voice may begin
// with the answer itself.
std::vector<GeminiLiveTranscriptEntry> talkBelowAnswer(const AdaptiveBarState& state);
struct AdaptiveBarAnswer {
    QString text;
    AdaptiveBarSurfaceTab tab; // that shows it whole
};
// None once a card or a step of the plan has come after it.
std::optional<AdaptiveBarAnswer> newestAnswer(const AdaptiveBarState& state);
// The tabs with a leaf. Transcript has one while what the voice said last can be read only there,
// until the user has looked.
std::set<AdaptiveBarSurfaceTab> tabsWithNews(const AdaptiveBarState& state);
bool canExpandTranscript(const AdaptiveBarState& state);
std::vector<AdaptiveBarScreenQuestionTranscriptMessage> screenQuestionTranscriptMessages(
    const AdaptiveBarState& state);
// Whether there are earlier questions to show above the answer, and whether they are shown.
bool isScreenQuestionTranscriptAvailable(const AdaptiveBarState& state);
bool isScreenQuestionTranscriptPresented(const AdaptiveBarState& state);

// Typing
bool canSubmitTextPrompt(const AdaptiveBarState& state);
bool showsMinimizedTextPrompt(const AdaptiveBarState& state);
// The small bar offers to type a question instead of talking.
bool showsMinimizedTextPromptAffordance(const AdaptiveBarState& state);

// The small bar
// Why the session has ended, or what went wrong in it.
std::optional<QString> noticeText(const AdaptiveBarState& state);
std::optional<QString> minimizedText(const AdaptiveBarState& state);
bool isOpenCard(const AdaptiveBarState& state); // with its strip
bool isCollapsedMinimizedBar(const AdaptiveBarState& state);
bool showsMinimizedProjectRouteControl(const AdaptiveBarState& state);
bool isProjectRouteToChallenge(const AdaptiveBarState& state);
QString currentProjectRouteHelpText(const AdaptiveBarState& state);
QString activeChallengeRouteHelpText(const AdaptiveBarState& state);

// The chips, at most three: the model's, or what suits the card.
std::vector<GeminiLiveAdaptiveBarQuickAction> visibleQuickActions(const AdaptiveBarState& state);

// The live session's controls
QString liveControlConnectedTitleText(const AdaptiveBarState& state);
bool usesGuidedSessionStartTitle(const AdaptiveBarState& state);
bool isLiveControlEnabled(const AdaptiveBarState& state);
// Then a start goes on with it. A small bar that only offers a start shows none.
bool showsOpenPlan(const AdaptiveBarState& state);
AdaptiveBarLiveActivity liveActivity(const AdaptiveBarState& state);

// Ways to start
bool hasLoadedGuidedProject(const AdaptiveBarState& state);
bool showsLiveStartChooserControl(const AdaptiveBarState& state);
std::vector<AdaptiveBarLiveStartKind> availableLiveStartKinds(const AdaptiveBarState& state);
AdaptiveBarLiveStartContext liveStartContext(const AdaptiveBarState& state);

// The two controls beside the bar
bool showsSideControls(const AdaptiveBarState& state);
QString minimizeToggleTitleText(const AdaptiveBarState& state);
bool isMinimizeToggleEnabled(const AdaptiveBarState& state);
QString closeControlTitleText(const AdaptiveBarState& state);

// The card as text, for the model; none while the bar is hidden or empty.
std::optional<QString> visibleBarContextText(const AdaptiveBarState& state);
// The plan likewise, also while the bar is hidden.
std::optional<QString> planContextText(const AdaptiveBarState& state);
GeminiLiveTodoPlan shownPlan(const AdaptiveBarState& state);
