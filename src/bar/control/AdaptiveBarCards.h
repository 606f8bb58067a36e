#pragma once

#include "AdaptiveBarState.h"
#include "live/values/LiveDirective.h"

// Rules for the card, the plan, answers and progress, and for emptying the bar.

// What the model puts up, by the rule for its kind
void applyDirective(AdaptiveBarState& state, const LiveDirective& directive);

// A pinned card is never replaced or hidden by the model's guide.
void applyGuideDirective(AdaptiveBarState& state, const GeminiQuillfernDirective& directive);

// Whether a plan comes from the model at work, or was kept from earlier and shows itself quietly.
enum class PlanOrigin { Live, RestoredForResume };
// A new plan takes the place of the greeting, of another task or of nothing, never that of a guide
// card or an answer.
void applyTodoPlanDirective(AdaptiveBarState& state, const GeminiLiveTodoPlanDirective& directive,
    PlanOrigin origin = PlanOrigin::Live);
void hidePlan(AdaptiveBarState& state);
// Keeps up with the plan of the project at work. A finished one doesn't show itself anew.
void followPlan(AdaptiveBarState& state, const std::optional<GeminiLiveTodoPlan>& plan);
// The active task, or the one that should be next.
qsizetype currentPlanTaskIndex(
    const std::vector<GeminiLiveTodoTask>& tasks, const std::optional<QString>& activeTaskID);
// Writes the current task on the card.
void presentCurrentPlanTaskCard(AdaptiveBarState& state);
void returnToPlan(AdaptiveBarState& state);
// These tell whether there was such a task.
bool showNextTask(AdaptiveBarState& state);
bool showPreviousTask(AdaptiveBarState& state);
bool jumpToTask(AdaptiveBarState& state, qint64 index);

// Opens the small bar with what it has to show.
void expand(AdaptiveBarState& state);
// The same, on the tab that was open.
void reopen(AdaptiveBarState& state);

// Greets a session while the bar is minimized and has no plan.
void presentSessionStartCard(
    AdaptiveBarState& state, const std::optional<QuillfernProject>& project);

void presentScreenQuestionAnswer(
    AdaptiveBarState& state, const AdaptiveBarScreenQuestionAnswerPreview& answer);
// In its place: why there is none.
void presentScreenQuestionMessage(AdaptiveBarState& state, const QString& message);
// What the model has had thought through. It also says so, and a minimized bar stays small.
void presentThoughtOutAnswer(AdaptiveBarState& state, const QString& question,
    const QString& answer, const std::optional<QString>& detail);
// Into its field, to be asked again.
void returnScreenQuestion(AdaptiveBarState& state, const QString& question);
void clearScreenQuestionAnswerPreview(AdaptiveBarState& state);

// The talk goes on in another project. A card that came with the last words is about that one.
void leaveFormerProject(AdaptiveBarState& state);

void unpinRichCard(AdaptiveBarState& state);
// The time of the pin is over.
void endRichCardPin(AdaptiveBarState& state);

void showDeepThinkingProgress(
    AdaptiveBarState& state, const AdaptiveBarDeepThinkingProgress& progress);
void updateDeepThinkingProgress(
    AdaptiveBarState& state, const AdaptiveBarDeepThinkingProgress& progress);
// Without a kind, whatever it is.
void clearDeepThinkingProgress(
    AdaptiveBarState& state, std::optional<AdaptiveBarDeepThinkingProgressKind> kind);

// Empties the bar; its mode and the live session's status stay.
void resetBarContent(AdaptiveBarState& state);
void resetToIdleMinimized(AdaptiveBarState& state);
// For somebody who comes from elsewhere: outside a session there is only the field.
void openScreenQuestionPrompt(AdaptiveBarState& state);
// Empties the bar and takes it away.
void hideAndReset(AdaptiveBarState& state);
// Whoever has gone from the bar to the projects is done there.
void comeBackFromProjects(AdaptiveBarState& state);
