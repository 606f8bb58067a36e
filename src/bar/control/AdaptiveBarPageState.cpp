#include "AdaptiveBarPageState.h"

#include "AdaptiveBarAnswers.h"
#include "AdaptiveBarPlacement.h"
#include "base/Localized.h"

using Entries = std::vector<GeminiLiveTranscriptEntry>;
using Speaker = GeminiLiveTranscriptSpeaker;
using Summary = GeminiLiveSessionSummaryState;
using Tab = AdaptiveBarSurfaceTab;

namespace {

Json entryJson(const GeminiLiveTranscriptEntry& entry)
{
    Json json = toJson(entry);
    json["speakerDisplayName"] = toJson(displayName(entry.speaker));
    return json;
}

Json entriesJson(const Entries& entries)
{
    Json json = Json::array();
    for (const auto& entry : entries) json.push_back(entryJson(entry));
    return json;
}

Json activityJson(const AdaptiveBarState& state, Ellipsis ellipsis)
{
    using enum AdaptiveBarLiveActivity;
    const AdaptiveBarLiveActivity activity = liveActivity(state);
    return {{"isListening", activity == Listening}, {"isThinking", activity == Thinking},
        {"isSearching", activity == Searching}, {"isSpeaking", activity == Speaking},
        {"titleText", toJson(liveActivityTitleText(activity, ellipsis))}};
}

Json listeningJson(const AdaptiveBarLiveControlModel& live)
{
    return {{"isVisible", live.isConnected()},
        {"isEnabled", live.isConnected() && (live.hasMicrophone || live.isLivePaused)},
        {"isListening", live.isListening}, {"isMicrophoneMuted", live.isLiveMicrophoneMuted},
        {"isLivePaused", live.isLivePaused}, {"mode", toJson(live.liveListeningMode)}};
}

Json liveStatusJson(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    return {{"status", toJson(live.liveSessionStatus.kind)},
        {"displayText", toJson(live.liveSessionStatus.titleText())},
        {"isEnabled", isLiveControlEnabled(state)},
        {"isMicrophoneMuted", live.isLiveMicrophoneMuted}, {"isLivePaused", live.isLivePaused},
        {"connectedTitleText", toJson(liveControlConnectedTitleText(state))},
        {"usesGuidedSessionStartTitle", usesGuidedSessionStartTitle(state)},
        {"canStart", live.canStartLiveSession}, {"isConnectionLost", live.isConnectionLost},
        {"isSignInLost", live.isSignInLost}};
}

Json contentJson(const AdaptiveBarState& state)
{
    const AdaptiveBarContentModel& content = state.content;
    const AdaptiveBarRichCard& card = content.card;
    return {{"text", toJson(content.content)}, {"minimizedText", toJson(minimizedText(state))},
        {"titleText", toJson(card.titleText)}, {"bodyText", toJson(card.bodyText)},
        {"answerDetailText", toJson(card.answerDetailText)},
        {"copyableTitleText", toJson(card.copyableTitleText)},
        {"copyableText", toJson(card.copyableText)}, {"linkURL", toJson(card.linkURL)},
        {"linkTitleText", toJson(card.linkTitleText)}, {"richCardSource", toJson(card.source)},
        {"isDragging", content.isDragging},
        {"isMinimizedTextCollapsed", content.isMinimizedTextCollapsed},
        {"canExpandMinimizedContent", expansionModeForMinimizedBar(state).has_value()},
        {"canReturnToPlan", canReturnToPlan(state)},
        {"pointerLabel", toJson(state.position.pointerLabel)},
        {"hasDockedPointer", hasDockedPointer(state)}};
}

Json stepsJson(const AdaptiveBarContentModel& content)
{
    return {{"currentText", toJson(content.content)}, {"index", content.stepIndex},
        {"count", content.stepCount}, {"all", toJson(content.allSteps)},
        {"canGoPrevious", content.stepIndex > 0},
        {"canGoNext", content.stepIndex < content.stepCount - 1}};
}

bool isActive(const AdaptiveBarPlanModel& plan, qsizetype index)
{
    const GeminiLiveTodoTask& task = plan.planTasks[std::size_t(index)];
    if (plan.activeTaskID) return task.id == plan.activeTaskID;
    return index == plan.currentTaskIndex && task.status != GeminiLiveTodoTaskStatus::Done
        && task.status != GeminiLiveTodoTaskStatus::Skipped;
}

Json planJson(const AdaptiveBarPlanModel& plan)
{
    const qsizetype count = std::ssize(plan.planTasks);
    Json tasks = Json::array();
    for (qsizetype index = 0; index < count; ++index) {
        const GeminiLiveTodoTask& task = plan.planTasks[std::size_t(index)];
        tasks.push_back({{"id", toJson(task.id)}, {"labelText", toJson(task.labelText)},
            {"detailText", toJson(task.detailText)}, {"status", toJson(task.status)},
            {"index", index}, {"isActive", isActive(plan, index)}});
    }
    return {{"title", toJson(plan.planTitle)}, {"activeTaskID", toJson(plan.activeTaskID)},
        {"currentTaskIndex", plan.currentTaskIndex}, {"isExpanded", plan.isStepsExpanded},
        {"canGoPrevious", plan.currentTaskIndex > 0},
        {"canGoNext", plan.currentTaskIndex < count - 1}, {"tasks", std::move(tasks)},
        {"tasksAbove", plan.tasksAbove}, {"taskCount", plan.tasksAbove + count + plan.tasksBelow}};
}

Json quickActionsJson(const AdaptiveBarState& state)
{
    Json actions = Json::array();
    for (const auto& action : visibleQuickActions(state))
        actions.push_back({{"id", toJson(action.id)}, {"labelText", toJson(action.labelText)}});
    return actions;
}

Json projectRouteJson(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    const bool hasProject = live.currentProjectTitle.has_value();
    const bool isChallenge = isProjectRouteToChallenge(state);
    return {{"isVisible", showsMinimizedProjectRouteControl(state)},
        {"titleText",
            toJson(
                localized(hasProject || isChallenge ? "Open Current Project" : "Open Projects"))},
        {"helpText",
            toJson(isChallenge && !hasProject ? activeChallengeRouteHelpText(state)
                                              : currentProjectRouteHelpText(state))},
        {"systemImageName", isChallenge ? "flag.checkered" : "list.bullet.rectangle"}};
}

Json transcriptJson(const AdaptiveBarState& state, const AdaptiveBarPageLayout& layout)
{
    const AdaptiveBarContentModel& content = state.content;
    // Long, and only read when the session is over
    Json sessionEntries = Json::array();
    if (!state.liveControl.isRunning()) {
        sessionEntries = entriesJson(*content.sessionTranscript.earlierEntries);
        if (const auto& last = content.sessionTranscript.lastEntry)
            sessionEntries.push_back(entryJson(*last));
    }
    return {{"isPresented", showsTranscript(state)}, {"isAvailable", showsTranscript(state)},
        {"isHidden", false}, {"isExpanded", content.isTranscriptExpanded},
        {"canExpand", canExpandTranscript(state)},
        {"reservedHeight", layout.transcriptReservedHeight},
        {"messageListHeight", layout.transcriptListHeight},
        {"entries", entriesJson(visibleTranscriptEntries(state))},
        {"sessionEntries", std::move(sessionEntries)}};
}

// What both sides said last, without what is still being spoken.
Json recentExchangeJson(const AdaptiveBarState& state)
{
    const AdaptiveBarContentModel& content = state.content;
    Entries said = content.transcriptEntries;
    std::erase_if(
        said, [&](const auto& entry) { return entry.id == content.inFlightTranscriptEntryID; });
    const auto lastOf = [&said](Speaker speaker, auto from) {
        return std::find_if(
            from, said.rend(), [&](const auto& entry) { return entry.speaker == speaker; });
    };
    auto user = lastOf(Speaker::User, said.rbegin());
    auto assistant = lastOf(Speaker::Gemini, said.rbegin());
    if (user < assistant) assistant = said.rend(); // not answered yet
    const auto json = [&said](
                          auto entry) { return entry == said.rend() ? Json() : entryJson(*entry); };
    const auto lastTwo = said.end() - std::min<std::ptrdiff_t>(2, std::ssize(said));
    return {{"userEntry", json(user)}, {"assistantEntry", json(assistant)},
        {"entries", entriesJson({lastTwo, said.end()})},
        {"belowCard", entriesJson(exchangeBelowCard(state))}};
}

Json screenQuestionJson(const AdaptiveBarState& state)
{
    return {{"preview", toJson(state.content.screenQuestionAnswerPreview)},
        {"talkBelow", entriesJson(talkBelowAnswer(state))},
        {"transcript",
            {{"isAvailable", isScreenQuestionTranscriptAvailable(state)},
                {"isPresented", isScreenQuestionTranscriptPresented(state)},
                {"isHidden", state.content.isScreenQuestionTranscriptHidden},
                {"messageListHeight", 178},
                {"messages", toJson(screenQuestionTranscriptMessages(state))}}}};
}

Json textPromptJson(const AdaptiveBarState& state, const AdaptiveBarPageLayout& layout)
{
    const AdaptiveBarContentModel& content = state.content;
    return {{"isEnabled", canSubmitTextPrompt(state)},
        {"isLiveConnected", state.liveControl.isTalkUnderWay()},
        {"isLivePaused", state.liveControl.isLivePaused}, {"mode", toJson(content.textPromptMode)},
        {"composerHeight", content.textPromptLineCount > 1 ? 48 : 32},
        {"textColumnWidth", layout.textPromptColumnWidth},
        {"isScreenAnalysisAvailable", content.canUseScreenAnalysisTextPrompt},
        {"isScreenAnalysisLoading", content.isScreenAnalysisTextPromptLoading},
        {"showsMinimizedPrompt", showsMinimizedTextPrompt(state)},
        {"canToggleMinimizedPrompt", showsMinimizedTextPromptAffordance(state)},
        {"returnedQuestion", toJson(content.returnedQuestion)}, {"userID", toJson(state.userID)}};
}

Json summaryJson(const std::optional<GeminiLiveSessionSummary>& summary)
{
    if (!summary) return {};
    return {{"titleText", toJson(summary->titleText)},
        {"summaryText", toJson(summary->summaryText)},
        {"completedItems", toJson(summary->completedItems)},
        {"decisions", toJson(summary->decisions)}, {"blockers", toJson(summary->blockers)},
        {"nextSteps", toJson(summary->nextSteps)},
        {"copyableText", toJson(summary->displayText())}};
}

Json sessionJson(const AdaptiveBarLiveControlModel& live, bool canDiscardWithoutSummary)
{
    const Summary& summary = live.sessionSummaryState;
    return {{"idleWarningRemainingSeconds", toJson(live.idleAutoEndWarningRemainingSeconds)},
        {"summaryState", toJson(summary.phase)},
        {"summaryErrorMessage",
            summary.phase == Summary::Failed ? toJson(summary.message) : Json()},
        {"summary", summaryJson(live.latestSessionSummary)},
        {"canDiscardWithoutSummary", canDiscardWithoutSummary}};
}

bool hasContent(const AdaptiveBarState& state, Tab tab)
{
    const AdaptiveBarContentModel& content = state.content;
    switch (tab) {
    case Tab::Now:
        return content.card.hasContent() || !content.content.isEmpty() || hasDockedPointer(state)
            || !visibleQuickActions(state).empty()
            || std::ranges::any_of(content.transcriptEntries,
                [&](const auto& entry) { return entry.id != content.inFlightTranscriptEntryID; });
    case Tab::Plan:
        return hasPlanOrSteps(state);
    case Tab::Transcript:
        return !content.sessionTranscript.isEmpty() || !content.transcriptEntries.empty()
            || content.screenQuestionAnswerPreview
            || content.card.source == AdaptiveBarRichCardSource::ScreenAnalysis;
    }
    return false;
}

QString statusText(const AdaptiveBarState& state)
{
    if (const auto notice = noticeText(state); notice && state.liveControl.isRunning())
        return *notice;
    const AdaptiveBarLiveActivity activity = liveActivity(state);
    if (activity == AdaptiveBarLiveActivity::Idle) {
        AdaptiveBarState shown = state;
        auto& project = shown.liveControl.currentProjectTitle;
        // Once is enough.
        if (project == state.content.card.titleText || project == state.plan.planTitle)
            project = std::nullopt;
        const QString title = liveControlConnectedTitleText(shown).trimmed();
        if (state.liveControl.isConnected() && !title.isEmpty()) return title;
        const QString status = state.liveControl.liveSessionStatus.titleText().trimmed();
        if (!status.isEmpty()) return status;
    }
    return liveActivityTitleText(activity, Ellipsis::Without);
}

}

Json adaptiveBarOverlayName(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    if (live.isEndLiveSessionConfirmationPresented) return "sessionEndConfirm";
    if (live.idleAutoEndWarningRemainingSeconds) return "idleWarning";
    if (live.latestSessionSummary) return "summary";
    if (live.sessionSummaryState.phase == Summary::Summarizing) return "summaryProgress";
    if (live.sessionSummaryState.phase == Summary::Failed) return "summaryFailure";
    return {};
}

Json adaptiveBarPageState(const AdaptiveBarState& state, const AdaptiveBarPageLayout& layout,
    bool canDiscardSessionWithoutSummary)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    Json listening = listeningJson(live);
    listening["shortcutDisplayText"] = toJson(live.liveShortcutPrimaryDisplayText);
    return {{"mode", toJson(state.content.mode)},
        {"selectedSurface", toJson(state.content.selectedSurface)},
        {"pointerLabel", toJson(state.position.pointerLabel)},
        {"activity", activityJson(state, Ellipsis::With)},
        {"overlay", adaptiveBarOverlayName(state)},
        {"layout", {{"width", layout.panelSize.width()}, {"height", layout.panelSize.height()}}},
        {"content", contentJson(state)}, {"steps", stepsJson(state.content)},
        {"plan", planJson(state.plan)}, {"quickActions", quickActionsJson(state)},
        {"pendingQuickActionLabelText", toJson(state.plan.pendingQuickActionLabelText)},
        {"listening", std::move(listening)}, {"liveStatus", liveStatusJson(state)},
        {"liveStartContext", toJson(liveStartContext(state))},
        {"opensUpwards", smallBarUnfolding(state.position) == Unfolding::Upwards},
        {"projectRoute", projectRouteJson(state)}, {"transcript", transcriptJson(state, layout)},
        {"recentExchange", recentExchangeJson(state)},
        {"screenQuestion", screenQuestionJson(state)},
        {"deepThinking", toJson(state.content.deepThinkingProgress)},
        {"textPrompt", textPromptJson(state, layout)},
        {"session", sessionJson(live, canDiscardSessionWithoutSummary)},
        {"closeAffordance",
            {{"helpText", toJson(closeControlTitleText(state))},
                {"systemImageName", live.isRunning() ? "stop.fill" : "xmark"},
                {"isDestructive", live.isRunning()}}}};
}

Json adaptiveBarMenuPageState(const AdaptiveBarState& state)
{
    Json tabs = Json::array();
    const auto unread = tabsWithNews(state);
    for (const auto& [tab, label] :
        {std::pair(Tab::Now, localizable("Now")), std::pair(Tab::Plan, localizable("Plan")),
            std::pair(Tab::Transcript, localizable("Transcript"))})
        tabs.push_back({{"id", toJson(tab)}, {"labelText", toJson(localized(label))},
            {"hasContent", hasContent(state, tab)}, {"hasUnreadUpdate", unread.contains(tab)}});
    return {{"selectedSurface", toJson(state.content.selectedSurface)},
        {"layout", {{"width", 520}, {"height", 66}}},
        {"activity", activityJson(state, Ellipsis::Without)},
        {"listening", listeningJson(state.liveControl)}, {"liveStatus", liveStatusJson(state)},
        {"statusText", toJson(statusText(state))}, {"tabs", std::move(tabs)}};
}
