#include "AdaptiveBarMeasurements.h"

#include "AdaptiveBarAnswers.h"

#include <QRegularExpression>

namespace {

using Entries = std::vector<GeminiLiveTranscriptEntry>;
using enum AdaptiveBarFont;

constexpr double expandedWidth = 520;
constexpr double textWidth = 462;
constexpr double composerFooter = 44;

bool isBlank(const std::optional<QString>& text) { return !text || text->trimmed().isEmpty(); }

// Texts as the page sets them, in one state of the bar.
class Measurer {
public:
    Measurer(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
        : m_state(state)
        , m_textHeight(textHeight)
    {
    }

    double text(const std::optional<QString>& text, AdaptiveBarFont font = Text,
        double width = textWidth) const
    {
        // An answer may be far longer than the tallest bar, and is measured at each change.
        return m_textHeight(text.value_or(QString()).trimmed().left(4000), font, width);
    }
    double line(AdaptiveBarFont font) const { return text({}, font); }
    // Of a long address the page shows the beginning.
    double detail(QString words) const
    {
        static const QRegularExpression longAddress("https?://[!-~]{93,}");
        return text(words.replace(longAddress, QString(40, '0')), Small, 436);
    }

    // With the gap above them
    double chips() const { return hasChips() ? 8 + std::max(28.0, line(Text) + 8) : 0; }
    double returnToPlan() const { return canReturnToPlan(m_state) ? 8 + 26 : 0; }
    double secondPromptLine() const { return m_state.content.textPromptLineCount > 1 ? 16 : 0; }
    double deepThinking() const { return m_state.content.deepThinkingProgress ? 36 : 0; }

    // The last entries, each with its speaker's name.
    double conversation(const Entries& entries, std::size_t count) const
    {
        const std::size_t shown = std::min(count, entries.size());
        double height = 0;
        for (auto entry = entries.end() - shown; entry != entries.end(); ++entry)
            height += 10 + line(Small) + 1 + text(entry->text);
        return std::max(height - 10, 0.0);
    }

private:
    // Chips are gone in a pause, and while somebody speaks or the model thinks. Their place stays,
    // or the bar would shrink and grow with each turn of the conversation.
    bool hasChips() const
    {
        if (m_state.plan.pendingQuickActionLabelText) return true;
        if (m_state.content.deepThinkingProgress) return !visibleQuickActions(m_state).empty();
        AdaptiveBarState silent = m_state;
        auto& live = silent.liveControl;
        live.isLivePaused = live.isListening = live.isThinking = live.isSearching =
            live.isSpeaking = false;
        return !visibleQuickActions(silent).empty();
    }

    const AdaptiveBarState& m_state;
    const AdaptiveBarTextHeight& m_textHeight;
};

// A tab that has only its one line to say, and perhaps chips.
double emptyTabHeight(const Measurer& measure)
{
    return std::max(100.0, 28 + measure.line(Text) + measure.chips() + composerFooter)
        + measure.secondPromptLine();
}

// The summary's lists stand in two columns; a single one has both.
double summaryHeight(const GeminiLiveSessionSummary& summary, const Measurer& measure)
{
    const std::array allItems{
        &summary.completedItems, &summary.decisions, &summary.blockers, &summary.nextSteps};
    const auto emptyLists =
        std::ranges::count_if(allItems, [](const QStringList* items) { return items->empty(); });
    const double itemWidth = emptyLists == 3 ? 448 : 207;
    double height = 82 + measure.line(Small) + measure.text(summary.titleText, Title)
        + measure.text(summary.summaryText);
    std::vector<double> lists;
    for (const QStringList* items : allItems) {
        if (items->empty()) continue;
        double list = measure.line(Text) - 2;
        for (const QString& item : *items) list += 2 + measure.text(item, Text, itemWidth);
        lists.push_back(list);
    }
    if (lists.size() % 2) lists.push_back(0);
    for (std::size_t row = 0; row < lists.size(); row += 2)
        height += 12 + std::max(lists[row], lists[row + 1]);
    return std::min(height, 368.0);
}

// The end of a session covers the bar in every mode.
QSizeF sessionEndSurfaceSize(
    const AdaptiveBarLiveControlModel& liveControl, const Measurer& measure)
{
    constexpr double aroundText = 100;
    if (liveControl.isEndLiveSessionConfirmationPresented)
        return {expandedWidth, aroundText + 2 * measure.line(Text)};
    if (liveControl.idleAutoEndWarningRemainingSeconds) return {336, 134};
    if (liveControl.latestSessionSummary)
        return {expandedWidth, summaryHeight(*liveControl.latestSessionSummary, measure)};
    if (liveControl.sessionSummaryState.phase == GeminiLiveSessionSummaryState::Summarizing)
        return {348, 84};
    return {expandedWidth, aroundText + measure.text(liveControl.sessionSummaryState.message)};
}

QSizeF minimizedSize(const AdaptiveBarState& state, const Measurer& measure)
{
    constexpr double line = 48;
    if (isCollapsedMinimizedBar(state)) return {line, line};

    const auto ways = liveStartContext(state);
    if (ways.isChooserPresented)
        return {360,
            line + 8
                + double(ways.options.size()) * (14 + measure.line(Text) + measure.line(Small))};

    const double width = shouldUseCompactMinimizedWidth(state) ? 300 : 360;
    // What the bar says outside a session may take two lines, such as why one has ended, or what
    // was asked.
    const bool hasTwoLines = state.liveControl.isIdle()
        && (minimizedText(state) || state.content.screenQuestionAnswerPreview);
    double height = hasTwoLines ? 12 + 2 * measure.line(Text) : line;
    // Why a session has ended is said to the end.
    if (const auto& notice = state.liveControl.liveSessionNotice; notice && hasTwoLines) {
        const double besideButton = state.liveControl.isSignInLost ? 230 : 190;
        height = std::clamp(12 + measure.text(notice->messageText, Text, besideButton), height,
            12 + 8 * measure.line(Text));
    }
    if (!showsMinimizedTextPrompt(state)) return {width, height};
    // The field for a question stands in the line itself, the one of a session below it.
    const double below = showsMinimizedTextPromptAffordance(state) ? 0 : 42;
    return {width, height + below + measure.secondPromptLine()};
}

// Of a card or an answer of this height with what has been said since
double heightWithTalk(double height, const Entries& talk, const Measurer& measure)
{
    if (talk.empty()) return height;
    constexpr double highest = 420; // then it is scrolled
    return std::max(
        height, std::min(height + 16 + measure.conversation(talk, talk.size()), highest));
}

double cardHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    const Measurer measure(state, textHeight);
    // The base height has more room than the page needs, most of all for a link.
    const double slack = state.content.card.linkURL ? 10 : 8;
    const double furtherTitleLines =
        measure.text(state.content.card.titleText, Title) - measure.line(Title);
    const double height = std::max(nowSurfaceBaseHeight(state, textHeight) - slack, 100.0)
        + furtherTitleLines + measure.returnToPlan();
    return heightWithTalk(height, exchangeBelowCard(state), measure);
}

// The page scrolls to what is beyond the height of eight short ones.
double stepsHeight(const std::vector<GeminiLiveTodoTask>& steps, const Measurer& measure)
{
    constexpr double aroundStep = 12;
    constexpr double width = 420; // of 436, for the step under way is bold
    double height = 0;
    for (const GeminiLiveTodoTask& step : steps)
        height += aroundStep + measure.text(step.labelText, Text, width);
    return std::min(height, 8 * (aroundStep + measure.line(Text)));
}

double planHeight(const AdaptiveBarState& state, const Measurer& measure)
{
    const auto& plan = state.plan;
    const auto index = std::size_t(plan.currentTaskIndex);
    if (index >= plan.planTasks.size()) return emptyTabHeight(measure);

    const GeminiLiveTodoTask& task = plan.planTasks[index];
    double height = 112 + measure.line(Small) + measure.text(task.labelText, Title)
        + measure.chips() + measure.secondPromptLine();
    if (!isBlank(task.detailText)) height += 2 + measure.text(task.detailText);
    return height + (plan.isStepsExpanded ? 25 + stepsHeight(plan.planTasks, measure) : 0);
}

// Scrolled to where there is no room for all of it.
double answerDetailHeight(const AdaptiveBarState& state, double above, const Measurer& measure)
{
    const auto& detail = state.content.screenQuestionAnswerPreview->detailText;
    if (isBlank(detail) || isScreenQuestionTranscriptPresented(state)) return 0;
    return std::clamp(34 + measure.detail(*detail), 0.0, std::max(356 - above, 80.0));
}

double transcriptTabHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    const Measurer measure(state, textHeight);
    if (state.content.screenQuestionAnswerPreview) {
        const double aroundAnswer =
            isScreenQuestionTranscriptPresented(state) ? 50 : measure.line(Small) - 6;
        const double answer = screenQuestionAnswerPreviewReservedHeight(state, textHeight);
        const double height = answer + aroundAnswer + measure.secondPromptLine()
            + answerDetailHeight(state, answer, measure);
        return heightWithTalk(height, talkBelowAnswer(state), measure);
    }
    if (state.content.card.source == AdaptiveBarRichCardSource::ScreenAnalysis)
        return cardHeight(state, textHeight);

    constexpr double aroundList = 73;
    if (showsTranscript(state))
        return transcriptHeight(state, textHeight) + aroundList + measure.secondPromptLine();
    // What was said in a session that is over
    const auto& said = state.content.sessionTranscript;
    if (said.isEmpty()) return emptyTabHeight(measure);
    constexpr std::ptrdiff_t mostEntries = 6; // they fill it
    const Entries& earlier = *said.earlierEntries;
    Entries last(earlier.end() - std::min(mostEntries, std::ssize(earlier)), earlier.end());
    if (said.lastEntry) last.push_back(*said.lastEntry);
    return std::min(measure.conversation(last, last.size()), 220.0) + aroundList
        + measure.secondPromptLine();
}

double nowTabHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    if (state.content.card.hasContent()) return cardHeight(state, textHeight);
    const Measurer measure(state, textHeight);
    if (state.content.transcriptEntries.empty()) return emptyTabHeight(measure);
    const double conversation = measure.conversation(state.content.transcriptEntries, 2);
    return std::clamp(28 + conversation + measure.chips() + composerFooter, 100.0, 356.0)
        + measure.secondPromptLine();
}

double expandedHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    const Measurer measure(state, textHeight);
    if (state.content.mode == AdaptiveBarMode::Steps)
        return 64 + measure.line(Small) + measure.text(state.content.content);
    if (state.content.mode == AdaptiveBarMode::TextBar)
        return 70 + measure.text(state.content.content) + measure.secondPromptLine();
    switch (state.content.selectedSurface) {
    case AdaptiveBarSurfaceTab::Now:
        return nowTabHeight(state, textHeight);
    case AdaptiveBarSurfaceTab::Plan:
        return planHeight(state, measure);
    case AdaptiveBarSurfaceTab::Transcript:
        return transcriptTabHeight(state, textHeight);
    }
    return 0;
}

}

QSize panelSize(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    const Measurer measure(state, textHeight);
    const auto size = [&]() -> QSizeF {
        if (shouldShowSessionEndSurface(state))
            return sessionEndSurfaceSize(state.liveControl, measure);
        if (state.content.mode == AdaptiveBarMode::Minimized) return minimizedSize(state, measure);
        return {expandedWidth, measure.deepThinking() + expandedHeight(state, textHeight)};
    }();
    return {int(std::ceil(size.width())), int(std::ceil(size.height()))};
}

AdaptiveBarPageLayout pageLayout(
    const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    return {.panelSize = panelSize(state, textHeight),
        .textPromptColumnWidth = textPromptColumnWidth(state),
        .transcriptReservedHeight =
            showsTranscript(state) ? transcriptHeight(state, textHeight) + 8 : 0,
        .transcriptListHeight = transcriptListHeight(state, textHeight)};
}

double nowSurfaceBaseHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    const AdaptiveBarRichCard& card = state.content.card;
    const Measurer measure(state, textHeight);
    double total = isBlank(card.bodyText) ? 50 : 58 + measure.text(card.bodyText);
    if (!isBlank(card.answerDetailText)) total += 8 + 36 + measure.detail(*card.answerDetailText);
    if (!isBlank(card.copyableText)) {
        total += 8 + 20 + std::max(measure.text(card.copyableText, Code, 368), 34.0);
        if (!isBlank(card.copyableTitleText)) total += 18;
    }
    if (!isBlank(card.linkURL) || !isBlank(card.linkTitleText)) total += 8 + 30;
    total += measure.chips();

    const double composer = measure.secondPromptLine();
    return std::clamp(std::ceil(total + 44 + 6), 100.0, 356.0) + composer;
}

double screenQuestionAnswerPreviewReservedHeight(
    const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    const auto& preview = state.content.screenQuestionAnswerPreview;
    if (state.content.selectedSurface != AdaptiveBarSurfaceTab::Transcript || !preview) return 0;
    if (isScreenQuestionTranscriptPresented(state)) return 208;

    const Measurer measure(state, textHeight);
    double height = 52 + measure.text(preview->questionText, Text, 430);
    if (!preview->answerText.isEmpty()) height += 32 + measure.text(preview->answerText, Text, 382);
    return std::ceil(std::max(height, 72.0)) + 30;
}

double transcriptListHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    const Measurer measure(state, textHeight);
    const Entries& entries = state.content.transcriptEntries;
    if (!state.content.isTranscriptExpanded)
        return std::max(std::ceil(measure.conversation(entries, 2)), 36.0);
    return std::clamp(std::ceil(measure.conversation(entries, 6)), 118.0, 220.0);
}

double transcriptHeight(const AdaptiveBarState& state, const AdaptiveBarTextHeight& textHeight)
{
    return transcriptListHeight(state, textHeight) + (canExpandTranscript(state) ? 31 : 7);
}

double textPromptColumnWidth(const AdaptiveBarState& state)
{
    constexpr double tools = 42;
    switch (state.content.mode) {
    case AdaptiveBarMode::TextBar:
    case AdaptiveBarMode::Steps:
        return 520 - 32 - tools;
    case AdaptiveBarMode::RichCard:
        return 520 - 28 - tools;
    case AdaptiveBarMode::Pointer:
        return 360 - 22 - tools;
    case AdaptiveBarMode::Minimized:
        break;
    }
    const bool isInLine =
        showsMinimizedTextPrompt(state) && showsMinimizedTextPromptAffordance(state);
    return (isInLine ? 300 : 360) - 22 - tools;
}

bool shouldUseCompactMinimizedWidth(const AdaptiveBarState& state)
{
    if (state.content.mode != AdaptiveBarMode::Minimized || state.content.isMinimizedTextCollapsed
        || showsTranscript(state) || minimizedText(state))
        return false;
    if (showsMinimizedTextPromptAffordance(state))
        return !state.content.isMinimizedTextPromptVisible;
    return !showsMinimizedTextPrompt(state) && !state.liveControl.isConnected();
}
