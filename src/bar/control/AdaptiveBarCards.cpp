#include "AdaptiveBarCards.h"

#include "AdaptiveBarAnswers.h"
#include "AdaptiveBarQuickActions.h"
#include "AdaptiveBarSurfaces.h"
#include "base/Localized.h"
#include "projects/ProjectContext.h"

using Mode = AdaptiveBarMode;
using Kind = SurfaceContentKind;
using Source = AdaptiveBarRichCardSource;
using TaskStatus = GeminiLiveTodoTaskStatus;

namespace {

std::optional<qint64> lastEntryID(const AdaptiveBarContentModel& content)
{
    if (content.transcriptEntries.empty()) return std::nullopt;
    return content.transcriptEntries.back().id;
}

void setCard(AdaptiveBarState& state, AdaptiveBarRichCard card)
{
    AdaptiveBarContentModel& content = state.content;
    content.content = card.bodyText.value_or(card.titleText.value_or(QString()));
    if (card == content.card) return;
    content.card = std::move(card);
    state.plan.isNewerThanCard = false;
    content.lastEntryIDBeforeCard = lastEntryID(content);
}

void presentRestoredPlan(AdaptiveBarState& state)
{
    if (!state.plan.isPlanRestoredForResume
        && (state.content.mode != Mode::Minimized || state.content.card.hasContent()))
        return;
    state.plan.isPlanRestoredForResume = true;
    unpinRichCard(state);
    presentCurrentPlanTaskCard(state);
}

void resetPlan(AdaptiveBarState& state)
{
    // The chips are the model's, not the plan's.
    state.plan = {.quickActions = std::move(state.plan.quickActions),
        .pendingQuickActionLabelText = std::move(state.plan.pendingQuickActionLabelText)};
    state.content.unreadSurfaceTabs.erase(AdaptiveBarSurfaceTab::Plan);
}

bool mayPlanReplaceCard(const AdaptiveBarRichCard& card)
{
    return card.source ? card.source == Source::PlanTask || card.source == Source::SessionStart
                       : !card.hasContent();
}

bool isShown(const AdaptiveBarPlanModel& shown, const GeminiLiveTodoPlan& plan)
{
    return shown.planTitle == plan.titleText && shown.planTasks == plan.tasks
        && shown.activeTaskID == plan.activeTaskID;
}

// Else it is another plan, not the next step of this one.
bool hasCommonTask(
    const std::vector<GeminiLiveTodoTask>& some, const std::vector<GeminiLiveTodoTask>& others)
{
    return std::ranges::any_of(some, [&others](const GeminiLiveTodoTask& task) {
        return std::ranges::find(others, task.labelText, &GeminiLiveTodoTask::labelText)
            != others.end();
    });
}

bool showTask(AdaptiveBarState& state, qint64 index)
{
    if (index < 0 || index >= std::ssize(state.plan.planTasks)) return false;
    state.plan.currentTaskIndex = index;
    state.plan.isPlanRestoredForResume = false;
    presentCurrentPlanTaskCard(state);
    return true;
}

// The project's plan outlasts what the bar shows. It waits in the small bar, as after a start.
void resetAllButPlan(AdaptiveBarState& state)
{
    const GeminiLiveTodoPlan plan = shownPlan(state);
    resetBarContent(state);
    followPlan(state, plan);
}

// Some details begin with the answer itself.
std::optional<QString> detailBeyond(const QString& answer, const std::optional<QString>& detail)
{
    QString rest = detail.value_or(QString()).trimmed();
    if (rest.startsWith(answer.trimmed())) rest = rest.sliced(answer.trimmed().size()).trimmed();
    if (rest.isEmpty()) return std::nullopt;
    return rest;
}

}

void applyDirective(AdaptiveBarState& state, const LiveDirective& directive)
{
    struct Rules {
        AdaptiveBarState& state;
        void operator()(const GeminiQuillfernDirective& card) { applyGuideDirective(state, card); }
        void operator()(const GeminiLiveTodoPlanDirective& plan)
        {
            applyTodoPlanDirective(state, plan);
        }
        void operator()(const GeminiLiveAdaptiveBarQuickActionsDirective& actions)
        {
            applyQuickActions(state, actions);
        }
    };
    std::visit(Rules{state}, directive);
}

void applyGuideDirective(AdaptiveBarState& state, const GeminiQuillfernDirective& directive)
{
    AdaptiveBarContentModel& content = state.content;
    if (content.isRichCardPinned) return;
    if (directive.shouldHidePanel) {
        if (content.card.source == Source::ActionCard && !state.plan.planTasks.empty())
            returnToPlan(state);
        else
            resetToIdleMinimized(state);
    }
    selectCurrentSurface(state);
    if (!directive.shouldShowPanel) return;

    if (directive.hasVisibleContent()) {
        clearScreenQuestionAnswerPreview(state);
        setCard(state,
            {.titleText = directive.titleText,
                .bodyText = directive.bodyText,
                .copyableTitleText = directive.copyableTitleText,
                .copyableText = directive.copyableText,
                .linkURL = directive.linkURLText,
                .linkTitleText = directive.linkTitleText,
                .source = Source::ActionCard});
        selectSurface(state, Kind::Now);
        content.mode = Mode::RichCard;
        reveal(state);
    } else {
        reveal(state);
        if (content.mode == Mode::Minimized)
            content.mode = expansionModeForMinimizedBar(state).value_or(Mode::Minimized);
    }
}

void applyTodoPlanDirective(
    AdaptiveBarState& state, const GeminiLiveTodoPlanDirective& directive, PlanOrigin origin)
{
    if (directive.shouldHidePlan) return hidePlan(state);
    if (!directive.plan) return;

    AdaptiveBarPlanModel& plan = state.plan;
    const GeminiLiveTodoPlan& next = *directive.plan;
    if (origin == PlanOrigin::Live && !plan.isPlanRestoredForResume && isShown(plan, next)) return;
    if (std::exchange(state.isAskedOnPlan, false)
        && state.content.selectedSurface == AdaptiveBarSurfaceTab::Transcript)
        state.content.userSelectedSurface = false; // the words have opened it, not the user
    const bool isMinimized = state.content.mode == Mode::Minimized;
    const bool isKnown = hasCommonTask(plan.planTasks, next.tasks);
    const bool isFirstPlan = !hasPlanOrSteps(state) && !next.tasks.empty();
    const auto selection = isFirstPlan ? SurfaceSelection::PrefersPlan : SurfaceSelection::Ordinary;
    const bool mayPresent = origin == PlanOrigin::Live && mayPlanReplaceCard(state.content.card);
    if (mayPresent && plan.planTasks.size() <= 1 && next.tasks.size() >= 2)
        plan.isStepsExpanded = true;
    plan.planTitle = next.titleText;
    plan.planTasks = next.tasks;
    plan.tasksAbove = next.tasksAbove;
    plan.tasksBelow = next.tasksBelow;
    plan.activeTaskID = next.activeTaskID;
    plan.currentTaskIndex = currentPlanTaskIndex(next.tasks, next.activeTaskID);
    selectSurface(state, Kind::Plan, selection);

    if (origin == PlanOrigin::RestoredForResume) {
        if (!isKnown) plan.isStepsExpanded = false;
        return presentRestoredPlan(state);
    }
    plan.isPlanRestoredForResume = false;
    plan.isNewerThanCard = true;
    const bool isOnPlan =
        isFirstPlan || state.content.selectedSurface == AdaptiveBarSurfaceTab::Plan;
    if (state.content.card.source != Source::PlanTask && !(mayPresent && isOnPlan)) return;
    unpinRichCard(state);
    presentCurrentPlanTaskCard(state);
    if (isMinimized && isKnown) return; // somebody is at work below
    state.content.mode = Mode::RichCard;
    reveal(state);
}

void hidePlan(AdaptiveBarState& state)
{
    resetPlan(state);
    selectCurrentSurface(state);
    if (state.content.card.source != Source::PlanTask) return;
    setCard(state, {});
    state.content.mode = Mode::Minimized;
    selectCurrentSurface(state);
}

void followPlan(AdaptiveBarState& state, const std::optional<GeminiLiveTodoPlan>& plan)
{
    const bool isEmpty = state.plan.planTasks.empty();
    if (!plan) {
        if (!isEmpty) hidePlan(state);
        return;
    }
    if (isShown(state.plan, *plan)) {
        state.plan.tasksAbove = plan->tasksAbove;
        state.plan.tasksBelow = plan->tasksBelow;
        return;
    }
    if (isEmpty && !plan->hasOpenTask()) return;
    const bool isAnswerRead = state.content.screenQuestionAnswerPreview
        && state.content.selectedSurface == AdaptiveBarSurfaceTab::Transcript
        && hasCommonTask(state.plan.planTasks, plan->tasks);
    applyTodoPlanDirective(state, {.plan = plan}, PlanOrigin::RestoredForResume);
    if (state.content.card.source == Source::PlanTask) presentCurrentPlanTaskCard(state);
    if (isAnswerRead) selectCurrentSurface(state);
}

qsizetype currentPlanTaskIndex(
    const std::vector<GeminiLiveTodoTask>& tasks, const std::optional<QString>& activeTaskID)
{
    const auto indexOf = [&tasks](const auto& value, auto member) -> std::optional<qsizetype> {
        const auto found = std::ranges::find(tasks, value, member);
        return found == tasks.end() ? std::nullopt : std::optional(found - tasks.begin());
    };
    if (activeTaskID)
        if (const auto index = indexOf(*activeTaskID, &GeminiLiveTodoTask::id)) return *index;
    for (const TaskStatus status : {TaskStatus::Active, TaskStatus::Blocked, TaskStatus::Pending})
        if (const auto index = indexOf(status, &GeminiLiveTodoTask::status)) return *index;
    return std::max<qsizetype>(0, std::ssize(tasks) - 1);
}

void presentCurrentPlanTaskCard(AdaptiveBarState& state)
{
    const AdaptiveBarPlanModel& plan = state.plan;
    if (plan.currentTaskIndex >= std::ssize(plan.planTasks)) return;
    const GeminiLiveTodoTask& task = plan.planTasks[std::size_t(plan.currentTaskIndex)];
    const bool hasDetail = task.detailText && !task.detailText->isEmpty();
    setCard(state,
        {.titleText = hasDetail ? task.labelText : plan.planTitle,
            .bodyText = hasDetail ? *task.detailText : task.labelText,
            .source = Source::PlanTask});
    selectSurface(state, Kind::Plan);
}

void returnToPlan(AdaptiveBarState& state)
{
    AdaptiveBarPlanModel& plan = state.plan;
    if (plan.planTasks.empty()) return;
    if (plan.currentTaskIndex >= std::ssize(plan.planTasks)) plan.currentTaskIndex = 0;
    plan.isPlanRestoredForResume = false;
    presentCurrentPlanTaskCard(state);
    state.content.mode = Mode::RichCard;
    reveal(state);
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

void expand(AdaptiveBarState& state)
{
    AdaptiveBarContentModel& content = state.content;
    if (content.mode != Mode::Minimized) return;
    // An answer in the line is what somebody wants to read on, and the plan would hide it.
    const auto answer = newestAnswer(state);
    if (!answer && state.plan.isPlanRestoredForResume && !state.plan.planTasks.empty())
        return returnToPlan(state);
    if (answer && content.selectedSurface == AdaptiveBarSurfaceTab::Plan)
        selectSurfaceByUser(state, answer->tab);
    reopen(state);
}

void reopen(AdaptiveBarState& state)
{
    AdaptiveBarContentModel& content = state.content;
    if (const auto mode = expansionModeForMinimizedBar(state)) {
        content.mode = *mode;
    } else {
        if (!canSubmitTextPrompt(state) || shouldShowSessionEndSurface(state)) return;
        content.mode = Mode::RichCard; // empty, to be typed into
        content.selectedSurface = AdaptiveBarSurfaceTab::Now;
        content.unreadSurfaceTabs.erase(AdaptiveBarSurfaceTab::Now);
        content.userSelectedSurface = false;
        state.selectedSurfaceContentKind = std::nullopt;
        closeMinimizedExtras(state);
    }
    reveal(state);
}

void presentSessionStartCard(
    AdaptiveBarState& state, const std::optional<QuillfernProject>& project)
{
    if (state.content.mode != Mode::Minimized || hasPlanOrSteps(state)) return;
    AdaptiveBarRichCard card{.titleText = localized("New Session"),
        .bodyText = localized("Ask a question, describe what you want to learn or achieve, and say "
                              "what you need help with."),
        .source = Source::SessionStart};
    const auto guide = project ? sessionInstructions(*project).guide : std::nullopt;
    if (guide) {
        card.titleText = guide->name;
        card.bodyText = guide->summary.value_or(localized(
            "Your guided session is starting — Quillfern will walk you through each step."));
    } else if (project && project->sourceType != QuillfernProjectSourceType::Blank
        && !project->title.isEmpty()) {
        card.titleText = project->title;
        if (project->summary) card.bodyText = project->summary;
    }
    unpinRichCard(state);
    setCard(state, std::move(card));
    selectSurface(state, Kind::Now);
    state.content.mode = Mode::RichCard;
    reveal(state);
}

void presentScreenQuestionAnswer(
    AdaptiveBarState& state, const AdaptiveBarScreenQuestionAnswerPreview& answer)
{
    const QString identity = answer.questionText.trimmed();
    const bool isNewQuestion =
        answer.isLoading || state.selectedSurfaceScreenQuestionIdentity != identity;
    state.selectedSurfaceScreenQuestionIdentity = identity;
    closeMinimizedExtras(state);
    unpinRichCard(state);
    clearPointerTargets(state);
    setCard(state, {});
    state.content.lastEntryIDBeforeCard = state.content.lastEntryIDBeforeAnswer =
        lastEntryID(state.content);
    state.content.screenQuestionAnswerPreview = answer;
    state.content.screenQuestionAnswerPreview->detailText =
        detailBeyond(answer.answerText, answer.detailText);
    state.content.mode = Mode::RichCard;
    state.content.isMinimizedTextCollapsed = false;
    reveal(state);
    selectSurface(state, Kind::Transcript,
        isNewQuestion ? SurfaceSelection::NewContent : SurfaceSelection::Ordinary);
}

void presentScreenQuestionMessage(AdaptiveBarState& state, const QString& message)
{
    clearScreenQuestionAnswerPreview(state);
    setCard(state,
        {.titleText = localized("Deep Thinking"),
            .bodyText = message,
            .source = Source::ScreenAnalysis});
    clearPointerTargets(state);
    state.content.mode = Mode::RichCard;
    reveal(state);
    selectSurface(state, AdaptiveBarSurfaceTab::Transcript, SurfaceSelection::NewContent);
}

void presentThoughtOutAnswer(AdaptiveBarState& state, const QString& question,
    const QString& answer, const std::optional<QString>& detail)
{
    if (state.content.isRichCardPinned) return;
    clearScreenQuestionAnswerPreview(state);
    setCard(state,
        {.titleText = question,
            .bodyText = answer,
            .answerDetailText = detailBeyond(answer, detail),
            .source = Source::ActionCard,
            .isTitleQuestion = true});
    selectSurface(state, Kind::Now);
}

void returnScreenQuestion(AdaptiveBarState& state, const QString& question)
{
    state.content.returnedQuestion = {QUuid::createUuid(), question};
    if (state.liveControl.isTalkUnderWay())
        state.content.textPromptMode = AdaptiveBarTextPromptMode::ScreenAnalysis;
}

void clearScreenQuestionAnswerPreview(AdaptiveBarState& state)
{
    state.content.screenQuestionAnswerPreview = std::nullopt;
    state.selectedSurfaceScreenQuestionIdentity = std::nullopt;
    state.content.isScreenQuestionTranscriptHidden = true;
    state.content.textPromptLineCount = 1;
    selectCurrentSurface(state);
}

void leaveFormerProject(AdaptiveBarState& state)
{
    const AdaptiveBarContentModel& content = state.content;
    const bool isSomethingSaidSince =
        std::ranges::any_of(content.transcriptEntries, [&](const GeminiLiveTranscriptEntry& entry) {
            return entry.speaker == GeminiLiveTranscriptSpeaker::User
                && entry.id > content.lastEntryIDBeforeCard.value_or(-1);
        });
    if (isSomethingSaidSince && !content.isRichCardPinned) setCard(state, {});
}

void unpinRichCard(AdaptiveBarState& state) { state.content.isRichCardPinned = false; }

void endRichCardPin(AdaptiveBarState& state)
{
    unpinRichCard(state);
    if (state.content.mode != Mode::Minimized && canReturnToPlan(state)) returnToPlan(state);
}

void showDeepThinkingProgress(
    AdaptiveBarState& state, const AdaptiveBarDeepThinkingProgress& progress)
{
    closeMinimizedExtras(state);
    unpinRichCard(state);
    if (state.content.mode != Mode::Pointer) clearPointerTargets(state);
    state.content.deepThinkingProgress = progress;
    reveal(state);
}

void updateDeepThinkingProgress(
    AdaptiveBarState& state, const AdaptiveBarDeepThinkingProgress& progress)
{
    if (!state.content.deepThinkingProgress) return showDeepThinkingProgress(state, progress);
    state.content.deepThinkingProgress = progress;
}

void clearDeepThinkingProgress(
    AdaptiveBarState& state, std::optional<AdaptiveBarDeepThinkingProgressKind> kind)
{
    auto& progress = state.content.deepThinkingProgress;
    if (progress && (!kind || progress->kind == kind)) progress = std::nullopt;
}

void resetBarContent(AdaptiveBarState& state)
{
    AdaptiveBarContentModel& content = state.content;
    content.unreadSurfaceTabs.clear();
    content.allSteps.clear();
    content.stepIndex = 0;
    content.stepCount = 0;
    unpinRichCard(state);
    clearPointerTargets(state);
    state.plan = {};
    setCard(state, {});
    clearScreenQuestionAnswerPreview(state);
    content.returnedQuestion = std::nullopt;
    content.deepThinkingProgress = std::nullopt;
    state.pendingQuickActionHasObservedResponseActivity = false;
    state.isAskedOnPlan = false;
    selectCurrentSurface(state, SurfaceSelection::NewContent);
}

void resetToIdleMinimized(AdaptiveBarState& state)
{
    state.content.mode = Mode::Minimized;
    state.content.textPromptMode = AdaptiveBarTextPromptMode::GeminiLive;
    AdaptiveBarLiveControlModel& live = state.liveControl;
    live.isLiveStartChooserPresented = false;
    live.isListening = live.isThinking = live.isSearching = live.isSpeaking = false;
    resetAllButPlan(state);
    reveal(state);
}

void openScreenQuestionPrompt(AdaptiveBarState& state)
{
    if (state.liveControl.isIdle()) resetToIdleMinimized(state);
    state.content.isMinimizedTextCollapsed = false;
    state.content.isMinimizedTextPromptVisible = true;
    state.content.textPromptMode = AdaptiveBarTextPromptMode::ScreenAnalysis;
    reveal(state);
}

void hideAndReset(AdaptiveBarState& state)
{
    state.position.isVisible = false;
    state.isAwayForProjects = false;
    state.content.mode = Mode::Minimized;
    resetAllButPlan(state);
}

void comeBackFromProjects(AdaptiveBarState& state)
{
    if (std::exchange(state.isAwayForProjects, false)) reveal(state);
}
