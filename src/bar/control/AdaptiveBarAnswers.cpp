#include "AdaptiveBarAnswers.h"

#include "base/Ids.h"
#include "base/Localized.h"
#include "base/Text.h"

using ActionID = GeminiLiveAdaptiveBarQuickActionID;
using Actions = std::vector<GeminiLiveAdaptiveBarQuickAction>;
using Mode = AdaptiveBarMode;
using Source = AdaptiveBarRichCardSource;
using StartKind = AdaptiveBarLiveStartKind;
using Summary = GeminiLiveSessionSummaryState;

namespace {

using OptionalText = std::optional<QString>;

bool isFilled(const OptionalText& text) { return text && !text->isEmpty(); }

OptionalText firstFilled(std::initializer_list<const OptionalText*> texts)
{
    for (const OptionalText* text : texts)
        if (isFilled(*text)) return *text;
    return std::nullopt;
}

// The texts that are there, one a line.
QString lines(const QString& first, std::initializer_list<const OptionalText*> others)
{
    QString text = first;
    for (const OptionalText* line : others)
        if (isFilled(*line)) text += '\n' + **line;
    return text;
}

// The small bar has room for a way to start: nothing else is on it.
bool isMinimizedBarFree(const AdaptiveBarState& state)
{
    return state.content.mode == Mode::Minimized && !state.content.isMinimizedTextCollapsed
        && !shouldShowSessionEndSurface(state) && !showsTranscript(state)
        && !state.content.screenQuestionAnswerPreview && !minimizedText(state)
        && state.liveControl.isIdle();
}

// Also while it is being spoken
OptionalText answerSinceCard(const AdaptiveBarState& state)
{
    if (!state.liveControl.isRunning()) return std::nullopt;
    bool isAsked = false;
    OptionalText answer;
    for (const GeminiLiveTranscriptEntry& entry : state.content.transcriptEntries) {
        if (entry.id <= state.content.lastEntryIDBeforeCard.value_or(-1)) continue;
        if (entry.speaker == GeminiLiveTranscriptSpeaker::User)
            isAsked = true;
        else if (isAsked)
            answer = entry.text;
    }
    return answer;
}

bool isAnswerAwaited(const AdaptiveBarState& state)
{
    using enum AdaptiveBarLiveActivity;
    const auto& said = state.content.transcriptEntries;
    const AdaptiveBarLiveActivity activity = liveActivity(state);
    return (activity == Thinking || activity == Searching) && !said.empty()
        && said.back().speaker == GeminiLiveTranscriptSpeaker::User;
}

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

}

bool hasPlanOrSteps(const AdaptiveBarState& state)
{
    return !state.plan.planTasks.empty() || !state.content.allSteps.isEmpty();
}

bool hasTranscriptContent(const AdaptiveBarState& state)
{
    return !state.content.sessionTranscript.isEmpty() || !state.content.transcriptEntries.empty()
        || state.content.screenQuestionAnswerPreview || !state.screenQuestionThread.empty();
}

bool hasDockedPointer(const AdaptiveBarState& state)
{
    return state.content.mode != Mode::Pointer && state.position.dockedPointerTargetLocation;
}

bool canReturnToPlan(const AdaptiveBarState& state)
{
    return state.content.card.source == Source::ScreenAnalysis && !state.plan.planTasks.empty();
}

std::optional<SurfaceContentKind> currentSurfaceContentKind(const AdaptiveBarState& state)
{
    using enum SurfaceContentKind;
    const AdaptiveBarContentModel& content = state.content;
    if (content.screenQuestionAnswerPreview) return Transcript;
    if (content.card.source == Source::PlanTask) return Plan;
    if (content.card.source == Source::ScreenAnalysis) return Transcript;
    if (content.card.source)
        return hasPlanOrSteps(state) && state.selectedSurfaceContentKind == Plan ? Plan : Now;
    if (hasPlanOrSteps(state)) return Plan;
    if (content.card.hasContent() || !content.content.isEmpty() || hasDockedPointer(state))
        return Now;
    if (hasTranscriptContent(state)) return Transcript;
    return std::nullopt;
}

std::optional<AdaptiveBarMode> expansionModeForMinimizedBar(const AdaptiveBarState& state)
{
    if (state.content.card.hasContent() || !state.plan.planTasks.empty()) return Mode::RichCard;
    if (!state.content.allSteps.isEmpty()) return Mode::Steps;
    if (!state.content.content.isEmpty()) return Mode::TextBar;
    if (hasTranscriptContent(state)) return Mode::RichCard;
    return std::nullopt;
}

bool shouldShowSessionEndSurface(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    return live.isEndLiveSessionConfirmationPresented || live.idleAutoEndWarningRemainingSeconds
        || live.latestSessionSummary || live.sessionSummaryState.phase == Summary::Summarizing
        || live.sessionSummaryState.phase == Summary::Failed;
}

bool showsSessionSummarySurface(const AdaptiveBarState& state)
{
    return state.liveControl.latestSessionSummary
        || state.liveControl.sessionSummaryState.phase == Summary::Available
        || state.liveControl.sessionSummaryState.phase == Summary::Failed;
}

bool showsTranscript(const AdaptiveBarState& state)
{
    return state.liveControl.isRunning() && !shouldShowSessionEndSurface(state)
        && state.content.mode != Mode::Minimized && state.content.mode != Mode::Pointer
        && state.content.selectedSurface == AdaptiveBarSurfaceTab::Transcript
        && !state.content.transcriptEntries.empty();
}

std::vector<GeminiLiveTranscriptEntry> visibleTranscriptEntries(const AdaptiveBarState& state)
{
    const auto& entries = state.content.transcriptEntries;
    const std::size_t count = state.content.isTranscriptExpanded ? 6 : 2;
    return {entries.end() - std::ptrdiff_t(std::min(count, entries.size())), entries.end()};
}

std::vector<GeminiLiveTranscriptEntry> exchangeBelowCard(const AdaptiveBarState& state)
{
    const AdaptiveBarContentModel& content = state.content;
    std::vector<GeminiLiveTranscriptEntry> exchange;
    for (const GeminiLiveTranscriptEntry& entry : content.transcriptEntries) {
        if (entry.id == content.inFlightTranscriptEntryID
            || entry.id <= content.lastEntryIDBeforeCard.value_or(-1))
            continue;
        const bool isQuestion = entry.speaker == GeminiLiveTranscriptSpeaker::User;
        if (isQuestion) exchange.clear();
        if (exchange.size() == 2) exchange.pop_back();
        if (isQuestion || !exchange.empty()) exchange.push_back(entry);
    }
    return exchange;
}

std::vector<GeminiLiveTranscriptEntry> talkBelowAnswer(const AdaptiveBarState& state)
{
    const auto& entries = state.content.transcriptEntries;
    const qint64 lastBefore = state.content.lastEntryIDBeforeAnswer.value_or(-1);
    const auto question = std::ranges::find_if(entries, [=](const auto& entry) {
        return entry.id > lastBefore && entry.speaker == GeminiLiveTranscriptSpeaker::User;
    });
    return {question, entries.end()};
}

std::optional<AdaptiveBarAnswer> newestAnswer(const AdaptiveBarState& state)
{
    using enum AdaptiveBarSurfaceTab;
    if (const auto said = answerSinceCard(state)) return AdaptiveBarAnswer{*said, Transcript};
    const auto& typed = state.content.screenQuestionAnswerPreview;
    if (typed && !typed->isLoading && !typed->answerText.isEmpty())
        return AdaptiveBarAnswer{typed->answerText, Transcript};
    const AdaptiveBarRichCard& card = state.content.card;
    if (card.isTitleQuestion && !state.plan.isNewerThanCard && isFilled(card.bodyText))
        return AdaptiveBarAnswer{*card.bodyText, Now};
    return std::nullopt;
}

std::set<AdaptiveBarSurfaceTab> tabsWithNews(const AdaptiveBarState& state)
{
    using enum AdaptiveBarSurfaceTab;
    const AdaptiveBarContentModel& content = state.content;
    auto tabs = content.unreadSurfaceTabs;
    std::optional<qint64> lastAnswerID;
    for (const GeminiLiveTranscriptEntry& entry : content.transcriptEntries)
        if (entry.speaker == GeminiLiveTranscriptSpeaker::Gemini) lastAnswerID = entry.id;
    if (!state.liveControl.isRunning() || lastAnswerID <= content.lastEntryIDRead) return tabs;
    const bool isOnNow = content.selectedSurface == Now
        && lastAnswerID != content.inFlightTranscriptEntryID
        && (!content.card.hasContent() || answerSinceCard(state));
    if (content.selectedSurface != Transcript && !isOnNow) tabs.insert(Transcript);
    return tabs;
}

bool canExpandTranscript(const AdaptiveBarState& state)
{
    return state.content.transcriptEntries.size() >= 3;
}

std::vector<AdaptiveBarScreenQuestionTranscriptMessage> screenQuestionTranscriptMessages(
    const AdaptiveBarState& state)
{
    using enum AdaptiveBarScreenQuestionTranscriptSpeaker;
    std::vector<AdaptiveBarScreenQuestionTranscriptMessage> messages;
    const auto add = [&messages](const QString& id, const QString& question, const QString& answer,
                         bool isLoading) {
        messages.push_back({id + "-question", User, question});
        messages.push_back({id + "-answer", Assistant, answer, isLoading});
    };
    const auto& preview = state.content.screenQuestionAnswerPreview;
    bool isPreviewKept = false;
    for (const ScreenQuestionHistoryEntry& entry : state.screenQuestionThread) {
        add(formatUuid(entry.id), entry.questionText, entry.answerText, false);
        isPreviewKept |= preview && entry.questionText == preview->questionText
            && entry.answerText == preview->answerText;
    }
    if (preview && !isPreviewKept)
        add("preview", preview->questionText, preview->answerText, preview->isLoading);
    return messages;
}

bool isScreenQuestionTranscriptAvailable(const AdaptiveBarState& state)
{
    return state.content.selectedSurface == AdaptiveBarSurfaceTab::Transcript
        && state.content.screenQuestionAnswerPreview
        && screenQuestionTranscriptMessages(state).size() >= 3;
}

bool isScreenQuestionTranscriptPresented(const AdaptiveBarState& state)
{
    return !state.content.isScreenQuestionTranscriptHidden
        && isScreenQuestionTranscriptAvailable(state);
}

bool canSubmitTextPrompt(const AdaptiveBarState& state)
{
    return state.liveControl.isTalkUnderWay() || state.content.canUseScreenAnalysisTextPrompt;
}

bool showsMinimizedTextPrompt(const AdaptiveBarState& state)
{
    if (state.liveControl.isTalkUnderWay()) return true;
    if (!state.content.canUseScreenAnalysisTextPrompt || !state.liveControl.isIdle()) return false;
    return !showsMinimizedTextPromptAffordance(state) || state.content.isMinimizedTextPromptVisible;
}

bool showsMinimizedTextPromptAffordance(const AdaptiveBarState& state)
{
    return state.content.canUseScreenAnalysisTextPrompt && isMinimizedBarFree(state);
}

std::optional<QString> noticeText(const AdaptiveBarState& state)
{
    const auto& notice = state.liveControl.liveSessionNotice;
    if (!notice || (state.liveControl.isRunning() && !notice->isForSession)) return std::nullopt;
    return notice->messageText;
}

std::optional<QString> minimizedText(const AdaptiveBarState& state)
{
    const AdaptiveBarRichCard& card = state.content.card;
    const AdaptiveBarPlanModel& plan = state.plan;
    if (const auto notice = noticeText(state)) return notice;
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    if (isAnswerAwaited(state)) return liveActivityTitleText(liveActivity(state), Ellipsis::With);
    if (const auto answer = newestAnswer(state)) return answer->text;
    if (live.isConnected() && !live.hasMicrophone && card.source == Source::SessionStart)
        return liveControlConnectedTitleText(state); // rather than an invitation to speak
    if (card.source == Source::ActionCard && !plan.isNewerThanCard)
        if (const auto text = firstFilled(
                {&card.titleText, &card.bodyText, &card.copyableTitleText, &card.copyableText}))
            return text;
    if (plan.isPlanRestoredForResume && card.source == Source::PlanTask) return std::nullopt;
    if (card.source != Source::ScreenAnalysis && !plan.isPlanRestoredForResume
        && plan.currentTaskIndex < std::ssize(plan.planTasks))
        return plan.planTasks[std::size_t(plan.currentTaskIndex)].labelText;
    const OptionalText content = state.content.content;
    return firstFilled({&card.titleText, &card.bodyText, &content});
}

bool isOpenCard(const AdaptiveBarState& state)
{
    return state.content.mode != Mode::Minimized && !shouldShowSessionEndSurface(state);
}

bool isCollapsedMinimizedBar(const AdaptiveBarState& state)
{
    return state.content.mode == Mode::Minimized && state.content.isMinimizedTextCollapsed;
}

bool showsMinimizedProjectRouteControl(const AdaptiveBarState& state)
{
    return state.liveControl.currentProjectTitle && isMinimizedBarFree(state)
        && !showsMinimizedTextPrompt(state)
        && !(state.liveControl.isLiveStartChooserPresented && showsLiveStartChooserControl(state));
}

bool isProjectRouteToChallenge(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    if (!live.currentProjectTitle) return live.activeChallengeTitle.has_value();
    return live.currentProjectSourceType == QuillfernProjectSourceType::ChallengeTemplate;
}

QString currentProjectRouteHelpText(const AdaptiveBarState& state)
{
    const auto& title = state.liveControl.currentProjectTitle;
    if (!title) return localized("Open project history");
    return lines(localized("Open current project") + '\n' + *title,
        {&state.liveControl.currentProjectSummary});
}

QString activeChallengeRouteHelpText(const AdaptiveBarState& state)
{
    const auto& title = state.liveControl.activeChallengeTitle;
    if (!title) return localized("Open challenges");
    return lines(localized("Manage focused challenge") + '\n' + *title,
        {&state.liveControl.activeChallengeDetailText});
}

Actions visibleQuickActions(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    if (state.plan.pendingQuickActionLabelText || !live.isConnected()
        || shouldShowSessionEndSurface(state) || live.isLivePaused || live.isListening
        || live.isThinking || live.isSearching)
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

QString liveControlConnectedTitleText(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    const bool isHandsFree = live.liveListeningMode == GeminiLiveListeningMode::HandsFree;
    if (isHandsFree && live.isLivePaused) return localized("Live paused");
    if (!live.hasMicrophone) return localized("No microphone. You can type.");
    if (live.currentProjectTitle) return *live.currentProjectTitle;
    if (isHandsFree) return localized("Live session active");
    return localizedFormat("Hold %@ and say your goal", {live.liveShortcutPrimaryDisplayText});
}

bool usesGuidedSessionStartTitle(const AdaptiveBarState& state)
{
    return state.liveControl.hasSessionInstructions && state.liveControl.isIdle();
}

bool isLiveControlEnabled(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    return live.isRunning() || (live.isIdle() && live.canStartLiveSession);
}

bool showsOpenPlan(const AdaptiveBarState& state)
{
    return shownPlan(state).hasOpenTask() && !isMinimizedBarFree(state);
}

AdaptiveBarLiveActivity liveActivity(const AdaptiveBarState& state)
{
    using enum AdaptiveBarLiveActivity;
    if (state.liveControl.isVoiceHeard) return Speaking;
    if (state.liveControl.isListening) return Listening;
    if (state.liveControl.isSearching) return Searching;
    if (state.liveControl.isThinking) return Thinking;
    if (state.liveControl.isSpeaking) return Speaking;
    return Idle;
}

bool hasLoadedGuidedProject(const AdaptiveBarState& state)
{
    const auto& name = state.liveControl.activeGuidedProjectName;
    return state.liveControl.hasSessionInstructions && name && !name->trimmed().isEmpty();
}

bool showsLiveStartChooserControl(const AdaptiveBarState& state)
{
    return state.liveControl.canStartLiveSession && isMinimizedBarFree(state)
        && !showsMinimizedTextPrompt(state);
}

std::vector<AdaptiveBarLiveStartKind> availableLiveStartKinds(const AdaptiveBarState& state)
{
    std::vector<StartKind> kinds = {StartKind::Quick, StartKind::Project, StartKind::GuidedProject};
    if (hasLoadedGuidedProject(state)) kinds.insert(kinds.begin(), StartKind::CurrentGuidedProject);
    return kinds;
}

namespace {

OptionalText trimmed(const OptionalText& text)
{
    return text ? OptionalText(text->trimmed()) : std::nullopt;
}

QString liveStartHelpText(const AdaptiveBarState& state, StartKind kind)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    switch (kind) {
    case StartKind::CurrentGuidedProject: {
        const QString text = localized("Start the loaded guided project.");
        const OptionalText name = trimmed(live.activeGuidedProjectName);
        const OptionalText summary = trimmed(live.activeGuidedProjectSummary);
        return isFilled(name) ? lines(text, {&name, &summary}) : text;
    }
    case StartKind::Quick:
        return localized("Start a fresh Live session.");
    case StartKind::Project:
        return localized("Open projects and saved progress.");
    case StartKind::GuidedProject:
        return localized("Browse guided project templates.");
    case StartKind::Challenge:
        return isFilled(live.activeChallengeTitle)
            ? activeChallengeRouteHelpText(state)
            : localized("Start with the focused challenge context.");
    }
    return {};
}

}

AdaptiveBarLiveStartContext liveStartContext(const AdaptiveBarState& state)
{
    const AdaptiveBarLiveControlModel& live = state.liveControl;
    AdaptiveBarLiveStartContext context{.defaultKind = StartKind::Quick,
        .titleText = localized("Start Session"),
        .helpText = localized("Choose how to begin."),
        .isChooserPresented =
            live.isLiveStartChooserPresented && showsLiveStartChooserControl(state)};
    for (const StartKind kind : availableLiveStartKinds(state))
        context.options.push_back({.kind = kind,
            .labelText = kind == StartKind::CurrentGuidedProject
                ? localizedFormat("Start %@", {live.activeGuidedProjectName->trimmed()})
                : labelText(kind),
            .helpText = liveStartHelpText(state, kind),
            .isDefault = kind == StartKind::Quick,
            .isEnabled = live.canStartLiveSession && live.isIdle()});
    return context;
}

bool showsSideControls(const AdaptiveBarState& state)
{
    return state.content.mode != Mode::Pointer && !shouldShowSessionEndSurface(state);
}

QString minimizeToggleTitleText(const AdaptiveBarState& state)
{
    if (state.content.mode != Mode::Minimized && state.content.mode != Mode::Pointer)
        return localized("Minimize");
    return localized(!state.content.isMinimizedTextCollapsed && state.plan.isPlanRestoredForResume
            ? "Resume plan"
            : "Expand");
}

bool isMinimizeToggleEnabled(const AdaptiveBarState& state)
{
    if (state.content.mode == Mode::Pointer) return false;
    if (state.content.mode != Mode::Minimized) return true;
    return state.content.isMinimizedTextCollapsed || expansionModeForMinimizedBar(state)
        || (canSubmitTextPrompt(state) && !shouldShowSessionEndSurface(state));
}

QString closeControlTitleText(const AdaptiveBarState& state)
{
    return localized(state.liveControl.isRunning() ? "End Live Session" : "Close");
}

std::optional<QString> visibleBarContextText(const AdaptiveBarState& state)
{
    if (!state.position.isVisible) return std::nullopt;
    const AdaptiveBarRichCard& card = state.content.card;
    QStringList lines;
    const auto add = [&lines](const char* label, const OptionalText& text) {
        if (isFilled(text)) lines << label + *text;
    };
    add("Title: ", card.titleText);
    // A thought-out answer may be far longer.
    add("Body: ", firstCharacters(card.bodyText.value_or(QString()), 1800));
    add("Answer detail:\n", firstCharacters(card.answerDetailText.value_or(QString()), 1800));
    add("Link label: ", card.linkTitleText);
    add("Link URL: ", card.linkURL);
    add("Copyable title: ", card.copyableTitleText);
    add("Copyable text:\n", card.copyableText);
    QStringList labels;
    for (const auto& action : visibleQuickActions(state)) labels << action.labelText;
    add("Quick actions: ", labels.join(", "));
    if (hasDockedPointer(state))
        lines << "Visible pointer target: " + state.position.pointerLabel.value_or("unlabeled");
    return lines.isEmpty() ? std::nullopt : OptionalText(lines.join('\n'));
}

GeminiLiveTodoPlan shownPlan(const AdaptiveBarState& state)
{
    return {.titleText = state.plan.planTitle.value_or(QString()),
        .activeTaskID = state.plan.activeTaskID,
        .tasks = state.plan.planTasks,
        .tasksAbove = state.plan.tasksAbove,
        .tasksBelow = state.plan.tasksBelow};
}

std::optional<QString> planContextText(const AdaptiveBarState& state)
{
    if (state.plan.planTasks.empty()) return std::nullopt;
    return shownPlan(state).summaryText();
}
