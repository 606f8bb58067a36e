#include "AdaptiveBarManager.h"

#include "AdaptiveBarAnswers.h"
#include "base/Text.h"

using namespace std::chrono_literals;

namespace {

QString analyticsName(AdaptiveBarTextPromptMode mode)
{
    return mode == AdaptiveBarTextPromptMode::GeminiLive ? "gemini_live" : "screen_analysis";
}

}

AdaptiveBarManager::AdaptiveBarManager(Services services)
    : m_services(std::move(services))
    , m_pinEnd(m_services.clock, [this] { change(endRichCardPin); })
    , m_progressEnd(m_services.clock, [this] { change(clearDeepThinkingProgress, std::nullopt); })
    , m_bindings({.companion = m_services.companion,
                     .liveSession = m_services.liveSession.state(),
                     .holdShortcut = m_services.holdShortcut,
                     .atWork = m_services.atWork,
                     .challenges = m_services.challenges},
          [this](const Edit& edit) { change(edit); })
{
    change([this](AdaptiveBarState& state) {
        restoreSavedBarPosition(state.position, m_services.settings, m_services.screens());
    });
}

void AdaptiveBarManager::change(const Edit& edit)
{
    AdaptiveBarState next = state();
    next.isCompanionStarted = m_services.companion.isStarted();
    edit(next);
    if (!next.content.isRichCardPinned) m_pinEnd.cancel();
    if (!next.content.deepThinkingProgress) m_progressEnd.cancel();
    // The small bar's field takes the keyboard as it appears, so it doesn't come back by itself.
    if (!showsMinimizedTextPromptAffordance(next) && !isCollapsedMinimizedBar(next))
        next.content.isMinimizedTextPromptVisible = false;
    if (next != state()) state.set(std::move(next));
}

void AdaptiveBarManager::record(const QString& actionType, const QString& actionID)
{
    m_services.analytics.captureAdaptiveBarActionClicked(actionType, actionID, "adaptive_bar");
}

// The companion

void AdaptiveBarManager::presentPlan()
{
    const auto& plan = m_services.atWork.plan();
    if (!plan) return change(hidePlan);
    change([&](AdaptiveBarState& state) {
        applyTodoPlanDirective(state, {.plan = plan});
        reveal(state);
    });
}

void AdaptiveBarManager::pinRichCard(std::chrono::milliseconds duration)
{
    change([](AdaptiveBarState& state) { state.content.isRichCardPinned = true; });
    m_pinEnd.schedule(duration);
}

void AdaptiveBarManager::showDeepThinkingProgress(AdaptiveBarDeepThinkingProgressKind kind,
    AdaptiveBarDeepThinkingProgressPhase phase, std::optional<qint64> sourceCount)
{
    const auto progress = AdaptiveBarDeepThinkingProgress::of(kind, phase, sourceCount);
    change(::showDeepThinkingProgress, progress);
    followProgress();
}

void AdaptiveBarManager::updateDeepThinkingProgressPhase(AdaptiveBarDeepThinkingProgressKind kind,
    AdaptiveBarDeepThinkingProgressPhase phase, std::optional<qint64> sourceCount)
{
    const auto progress = AdaptiveBarDeepThinkingProgress::of(kind, phase, sourceCount);
    change(updateDeepThinkingProgress, progress);
    followProgress();
}

// What is done stays long enough to be read.
void AdaptiveBarManager::followProgress()
{
    const auto& progress = state().content.deepThinkingProgress;
    if (progress && progress->hasReachedHandoff())
        m_progressEnd.schedule(1200ms);
    else
        m_progressEnd.cancel();
}

void AdaptiveBarManager::updatePositionFromWindowFrame(
    QPointF place, const AdaptiveBarScreen& screen)
{
    change(::updatePositionFromWindowFrame, place, screen);
    persistBarPosition(state().position, m_services.settings);
    m_services.liveSession.shareScreen(screen.number);
}

// Modes, tabs and transcripts

void AdaptiveBarManager::minimize()
{
    if (state().content.mode == AdaptiveBarMode::Minimized
        || state().content.mode == AdaptiveBarMode::Pointer)
        return;
    record("chrome", "minimize");
    change(::minimize);
}

void AdaptiveBarManager::toggleExpandOrMinimize()
{
    if (isCollapsedMinimizedBar(state()))
        change(setMinimizedTextCollapsed, false);
    else if (state().content.mode == AdaptiveBarMode::Minimized)
        change(expand);
    else
        minimize();
}

void AdaptiveBarManager::closeFromSideControl()
{
    record("chrome", "close");
    change([](AdaptiveBarState& state) {
        if (state.liveControl.isRunning())
            presentEndLiveSessionConfirmation(state, AfterSession::HideBar);
        else
            hideAndReset(state);
    });
}

void AdaptiveBarManager::selectSurfaceFromPage(AdaptiveBarSurfaceTab tab)
{
    change(selectSurfaceByUser, tab);
    record("surface", nameOf(tab));
}

void AdaptiveBarManager::returnToPlanFromPage()
{
    if (!canReturnToPlan(state())) return;
    record("plan_navigation", "return_to_plan");
    change([](AdaptiveBarState& state) {
        unpinRichCard(state);
        returnToPlan(state);
    });
}

void AdaptiveBarManager::showNextTask() { navigatePlan(::showNextTask, "next_task"); }

void AdaptiveBarManager::showPreviousTask() { navigatePlan(::showPreviousTask, "previous_task"); }

void AdaptiveBarManager::jumpToTask(qint64 index)
{
    navigatePlan([index](auto& state) { return ::jumpToTask(state, index); }, "jump_to_task");
}

void AdaptiveBarManager::navigatePlan(
    const std::function<bool(AdaptiveBarState&)>& go, const char* actionID)
{
    bool hasGone = false;
    change([&](AdaptiveBarState& state) { hasGone = go(state); });
    if (hasGone) record("plan_navigation", actionID);
}

void AdaptiveBarManager::toggleStepsExpanded()
{
    change(
        [](AdaptiveBarState& state) { state.plan.isStepsExpanded = !state.plan.isStepsExpanded; });
    record("plan_view", state().plan.isStepsExpanded ? "expand_steps" : "collapse_steps");
}

void AdaptiveBarManager::toggleTranscriptExpanded()
{
    if (!canExpandTranscript(state())) return;
    const bool isExpanded = !state().content.isTranscriptExpanded;
    change(setTranscriptExpanded, isExpanded);
    record("transcript", isExpanded ? "expand" : "collapse");
}

void AdaptiveBarManager::toggleScreenQuestionTranscript()
{
    if (!isScreenQuestionTranscriptAvailable(state())) return;
    const bool isHidden = !state().content.isScreenQuestionTranscriptHidden;
    change([&](AdaptiveBarState& state) {
        state.content.isScreenQuestionTranscriptHidden = isHidden;
    });
    record("screen_question_transcript", isHidden ? "hide" : "show");
}

// Chips and typing

void AdaptiveBarManager::performQuickAction(GeminiLiveAdaptiveBarQuickActionID id)
{
    const auto actions = visibleQuickActions(state());
    const auto action = std::ranges::find(actions, id, &GeminiLiveAdaptiveBarQuickAction::id);
    if (action == actions.end()) return;
    record("quick_action", nameOf(id));
    change(beginQuickAction, *action);
    if (!m_services.liveSession.requests().sendAdaptiveBarQuickAction(id, action->labelText))
        change(cancelQuickAction);
}

bool AdaptiveBarManager::sendComposerMessage(const QString& text)
{
    using enum AdaptiveBarTextPromptMode;
    if (!canSubmitTextPrompt(state())) return false;
    const bool isForScreen = state().content.textPromptMode == ScreenAnalysis;
    if (state().liveControl.isTalkUnderWay() && !isForScreen) {
        if (!m_services.liveSession.requests().sendTypedPrompt(text)) return false;
        change(noteTypedRequest);
        recordMessage(text, state().content.textPromptMode);
        return true;
    }
    if (!m_services.companion.canAskScreenQuestion() || normalizedQuestion(text).isEmpty())
        return false;
    m_services.companion.askScreenQuestion(text);
    recordMessage(text, isForScreen ? state().content.textPromptMode : ScreenAnalysis);
    if (isForScreen)
        change([](AdaptiveBarState& state) { state.content.textPromptMode = GeminiLive; });
    return true;
}

void AdaptiveBarManager::recordMessage(const QString& text, AdaptiveBarTextPromptMode mode)
{
    m_services.analytics.capture("manual_message_sent",
        {{"source", "adaptive_bar"}, {"mode", toJson(analyticsName(mode))},
            {"character_count", characterCount(normalizedQuestion(text))},
            {"session_active", state().liveControl.isConnected()}});
}

void AdaptiveBarManager::toggleTextPromptMode()
{
    using enum AdaptiveBarTextPromptMode;
    change([](AdaptiveBarState& state) {
        auto& mode = state.content.textPromptMode;
        mode = mode == GeminiLive ? ScreenAnalysis : GeminiLive;
    });
    record("composer", QString("mode_") + analyticsName(state().content.textPromptMode));
}

void AdaptiveBarManager::toggleMinimizedTextPrompt()
{
    using enum AdaptiveBarTextPromptMode;
    if (!showsMinimizedTextPromptAffordance(state())) return;
    const bool isVisible = !state().content.isMinimizedTextPromptVisible;
    change([&](AdaptiveBarState& state) {
        closeMinimizedExtras(state);
        state.content.isMinimizedTextPromptVisible = isVisible;
        if (isVisible) state.content.textPromptMode = ScreenAnalysis; // no session runs
    });
    record("composer", isVisible ? "show_minimized_input" : "hide_minimized_input");
}

// Starting a session, and the ways elsewhere

void AdaptiveBarManager::startLiveSession(AdaptiveBarLiveStartKind kind)
{
    using enum AdaptiveBarLiveStartKind;
    closeLiveStartChooser();
    const bool canStart = isLiveControlEnabled(state()) && state().liveControl.isIdle()
        && (kind == Quick || (kind == CurrentGuidedProject && hasLoadedGuidedProject(state())));
    if (!canStart) return; // the other kinds are chosen elsewhere
    change([](AdaptiveBarState& state) {
        state.content.textPromptMode = AdaptiveBarTextPromptMode::GeminiLive;
    });
    record("live_session", "start_" + nameOf(kind));
    if (kind == Quick)
        m_services.companion.startQuickLiveMode();
    else
        m_services.companion.startLiveMode();
}

void AdaptiveBarManager::toggleLiveSession()
{
    if (!isLiveControlEnabled(state())) return;
    switch (state().liveControl.liveSessionStatus.kind) {
    case GeminiLiveSessionStatus::Disconnected:
        record("live_session", "start_from_disconnected");
        return startWithWhatIsShown();
    case GeminiLiveSessionStatus::Failed:
        record("live_session", "start_from_failed");
        return startWithWhatIsShown();
    case GeminiLiveSessionStatus::Connecting:
        record("live_session", "end_from_connecting");
        break;
    case GeminiLiveSessionStatus::Connected:
        record("live_session", "end_from_connected");
        break;
    case GeminiLiveSessionStatus::Stopping:
        return;
    }
    change([](AdaptiveBarState& state) {
        state.liveControl.isLiveStartChooserPresented = false;
        presentEndLiveSessionConfirmation(state, AfterSession::KeepBar);
    });
}

void AdaptiveBarManager::startWithWhatIsShown()
{
    if (showsOpenPlan(state()))
        m_services.companion.startLiveMode();
    else
        startLiveSession(AdaptiveBarLiveStartKind::Quick);
}

void AdaptiveBarManager::continueLostSession()
{
    if (!isLiveControlEnabled(state()) || !state().liveControl.isIdle()) return;
    change(dismissSessionSummary);
    record("live_session", "start_from_disconnected");
    m_services.companion.startLiveMode();
}

// Who isn't signed in comes to onboarding that way.
void AdaptiveBarManager::signInAgain() { Q_EMIT m_services.notifications.quillfernShowHomePanel(); }

void AdaptiveBarManager::toggleLiveStartChooser()
{
    if (!showsLiveStartChooserControl(state())) return closeLiveStartChooser();
    const bool isOpen = !state().liveControl.isLiveStartChooserPresented;
    change([&](AdaptiveBarState& state) {
        if (isOpen) closeMinimizedExtras(state);
        state.liveControl.isLiveStartChooserPresented = isOpen;
    });
    record("live_session", isOpen ? "show_start_chooser" : "hide_start_chooser");
}

void AdaptiveBarManager::dismissLiveStartChooser()
{
    if (!state().liveControl.isLiveStartChooserPresented) return;
    closeLiveStartChooser();
    record("live_session", "dismiss_start_chooser");
}

void AdaptiveBarManager::closeLiveStartChooser()
{
    change([](AdaptiveBarState& state) { state.liveControl.isLiveStartChooserPresented = false; });
}

void AdaptiveBarManager::openProjectHistory()
{
    closeLiveStartChooser();
    if (!state().liveControl.isIdle()) return;
    record("live_session", "open_project_history");
    showProjects();
}

void AdaptiveBarManager::openProjectTemplates()
{
    closeLiveStartChooser();
    if (!state().liveControl.isIdle()) return;
    record("live_session", "open_project_templates");
    m_services.companion.openProjectsWebPage();
}

void AdaptiveBarManager::openProjectRoute()
{
    if (state().liveControl.activeChallengeTitle && isProjectRouteToChallenge(state())) {
        record("challenge", "manage_focused_challenge");
        Q_EMIT m_services.notifications.quillfernShowChallengesPanel();
        return;
    }
    record("project",
        state().liveControl.currentProjectTitle ? "open_current_project" : "open_project_history");
    showProjects();
}

void AdaptiveBarManager::showProjects()
{
    change([](AdaptiveBarState& state) {
        hideAndReset(state);
        state.isAwayForProjects = true;
    });
    Q_EMIT m_services.notifications.quillfernShowHistoryPanel(HistoryPanelTab::Projects);
}

// The end of a session

void AdaptiveBarManager::summarizeAndEndLiveSession()
{
    if (!state().liveControl.isRunning()) return;
    m_services.companion.summarizeAndEndSession();
    const LiveSessionState& session = m_services.liveSession.state();
    change([&](AdaptiveBarState& state) {
        showSummaryOrReset(state, session.sessionSummaryState(), session.latestSessionSummary());
    });
}

void AdaptiveBarManager::discardLiveSessionWithoutSummary()
{
    if (!m_services.companion.canDiscardSessionWithoutSummary()) return;
    change([](AdaptiveBarState& state) {
        closeEndLiveSessionConfirmation(state);
        state.liveControl.latestSessionSummary = std::nullopt;
        state.liveControl.sessionSummaryState = {};
    });
    m_services.companion.discardSessionWithoutSummary();
}
