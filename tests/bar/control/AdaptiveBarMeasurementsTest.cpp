#include "bar/control/AdaptiveBarMeasurements.h"

#include <gtest/gtest.h>

namespace {

// Breaks lines as a page with letters of one width would.
double textHeight(const QString& text, AdaptiveBarFont font, double width)
{
    const bool isCode = font == AdaptiveBarFont::Code;
    const auto lettersInLine = qsizetype(width / (isCode ? 7.2 : 6.1));
    int lines = 0;
    for (const QString& paragraph : text.split('\n')) {
        ++lines;
        qsizetype used = 0;
        for (const QString& word : paragraph.split(' ')) {
            if (used && used + word.size() > lettersInLine) ++lines, used = 0;
            used += word.size() + 1;
        }
    }
    constexpr double heights[] = {20, 22, 16, 18};
    return lines * heights[int(font)];
}

using Edit = std::function<void(AdaptiveBarState&)>;

// Each edit makes the state of one picture of the design.
QSize sizeOf(const std::vector<Edit>& edits)
{
    AdaptiveBarState state;
    for (const Edit& edit : edits) edit(state);
    return panelSize(state, textHeight);
}

void inSession(AdaptiveBarState& state)
{
    state.liveControl.liveSessionStatus = GeminiLiveSessionStatus::Connected;
}
void ready(AdaptiveBarState& state)
{
    state.liveControl.canStartLiveSession = true;
    state.content.canUseScreenAnalysisTextPrompt = true;
}
void folded(AdaptiveBarState& state) { state.content.isMinimizedTextCollapsed = true; }
void waysToStart(AdaptiveBarState& state)
{
    state.liveControl.canStartLiveSession = true;
    state.liveControl.isLiveStartChooserPresented = true;
    state.content.canUseScreenAnalysisTextPrompt = true;
}
void notice(AdaptiveBarState& state)
{
    state.liveControl.liveSessionNotice = {"The connection was lost. Your plan is saved."};
}
void question(AdaptiveBarState& state) { state.content.isMinimizedTextPromptVisible = true; }
void twoLines(AdaptiveBarState& state) { state.content.textPromptLineCount = 2; }

void opened(AdaptiveBarState& state) { state.content.mode = AdaptiveBarMode::RichCard; }
void chips(AdaptiveBarState& state) { state.plan.pendingQuickActionLabelText = "Explain why"; }
void card(AdaptiveBarState& state)
{
    state.content.card = {.titleText = "Point the build at the right folder",
        .bodyText = "The export stops because it looks for the pages in public, but the last build "
                    "wrote them to dist/web. Change the path once and both scripts will find them.",
        .copyableText = "export OUTPUT_DIR=dist/web\nnpm run export",
        .linkURL = "https://example.org/export",
        .linkTitleText = "How the export finds its files",
        .source = AdaptiveBarRichCardSource::ActionCard};
}
void deepThinking(AdaptiveBarState& state)
{
    state.content.deepThinkingProgress = AdaptiveBarDeepThinkingProgress();
    state.liveControl.isThinking = true;
}
void longAnswerToCome(AdaptiveBarState& state)
{
    state.content.card = {.titleText = "Compare the two hosting plans",
        .bodyText = "You can keep working. The answer appears here and is read out when it is "
                    "ready.",
        .source = AdaptiveBarRichCardSource::ActionCard};
}
void plan(AdaptiveBarState& state)
{
    state.content.selectedSurface = AdaptiveBarSurfaceTab::Plan;
    state.plan.planTasks.resize(6);
    state.plan.currentTaskIndex = 2;
    state.plan.planTasks[2] = {.labelText = "Point the build at dist/web",
        .detailText = "Change OUTPUT_DIR, then run the export again."};
}
void allSteps(AdaptiveBarState& state) { state.plan.isStepsExpanded = true; }
void transcript(AdaptiveBarState& state)
{
    using enum GeminiLiveTranscriptSpeaker;
    state.content.selectedSurface = AdaptiveBarSurfaceTab::Transcript;
    state.content.transcriptEntries = {{1, User, "Why does the export stop after the second page?"},
        {2, Gemini,
            "It looks in the wrong folder. I have put the two lines to change on the Now card."},
        {3, User, "And if I want to keep both folders?"},
        {4, Gemini, "Then set the path for the export only. The preview can stay on public."}};
}
void aboutScreen(AdaptiveBarState& state)
{
    state.content.selectedSurface = AdaptiveBarSurfaceTab::Transcript;
    state.content.screenQuestionAnswerPreview = {
        .questionText = "Which of these two invoices is still open?", .isLoading = true};
}
void answer(AdaptiveBarState& state)
{
    state.content.screenQuestionAnswerPreview->answerText =
        "The second one, 2026-118. It was due on 12 December and has no payment date; the first "
        "was paid on the 3rd.";
}
void steps(AdaptiveBarState& state)
{
    state.content.mode = AdaptiveBarMode::Steps;
    state.content.content = "Choose “Use this folder” and keep the name as it is.";
}
void text(AdaptiveBarState& state)
{
    state.content.mode = AdaptiveBarMode::TextBar;
    state.content.content = "Open the Network tab, then reload the page. The red line is the "
                            "request that fails.";
}

void endQuestion(AdaptiveBarState& state)
{
    state.liveControl.isEndLiveSessionConfirmationPresented = true;
}
void countdown(AdaptiveBarState& state)
{
    state.liveControl.idleAutoEndWarningRemainingSeconds = 24;
}
void summarizing(AdaptiveBarState& state)
{
    state.liveControl.sessionSummaryState = {GeminiLiveSessionSummaryState::Summarizing, {}};
}
void summaryFailed(AdaptiveBarState& state)
{
    state.liveControl.sessionSummaryState = {GeminiLiveSessionSummaryState::Failed,
        "The service did not answer. Your plan is unchanged."};
}
void summary(AdaptiveBarState& state)
{
    state.liveControl.latestSessionSummary = GeminiLiveSessionSummary{
        .titleText = "The export works again",
        .summaryText = "You found that the export looked in the wrong folder, changed the path and "
                       "published the first three pages.",
        .completedItems = {"Changed the output folder to dist/web",
            "Published the start page and two projects"},
        .decisions = {"Keep the preview on public"},
        .blockers = {"The domain is not confirmed yet"},
        .nextSteps = {"Add the contact form", "Connect the domain when the mail arrives"}};
}

}

TEST(AdaptiveBarMeasurements, ThePanelHasTheSizeOfItsPicture)
{
    const struct {
        const char* name;
        std::vector<Edit> edits;
        QSize size;
    } cases[] = {
        {"ready", {ready}, {300, 48}},
        {"folded", {ready, folded}, {48, 48}},
        {"ways to start", {waysToStart}, {360, 218}},
        {"question", {ready, question}, {360, 48}},
        {"a long question", {ready, question, twoLines}, {360, 64}},
        {"in a session", {inSession}, {360, 90}},
        {"notice", {notice}, {360, 52}},
        {"minimized after a question", {ready, aboutScreen}, {360, 94}},
        {"card", {inSession, opened, card, chips}, {520, 294}},
        {"empty card", {inSession, opened}, {520, 100}},
        {"deep thinking", {inSession, opened, deepThinking, longAnswerToCome}, {520, 176}},
        {"plan", {inSession, opened, plan, chips}, {520, 208}},
        {"plan, all steps", {inSession, opened, plan, allSteps, chips}, {520, 425}},
        {"transcript", {inSession, opened, transcript}, {520, 302}},
        {"reading the screen", {opened, deepThinking, aboutScreen}, {520, 148}},
        {"answer about the screen", {opened, aboutScreen, answer}, {520, 184}},
        {"steps", {inSession, steps}, {520, 100}},
        {"text", {inSession, text}, {520, 110}},
        // These cover every mode.
        {"end question", {inSession, endQuestion, countdown, summarizing}, {520, 140}},
        {"countdown", {inSession, countdown, summarizing}, {336, 134}},
        {"writing the summary", {inSession, folded, summarizing}, {348, 84}},
        {"no summary", {summaryFailed}, {520, 120}},
        {"summary", {opened, plan, summary}, {520, 368}},
    };
    for (const auto& [name, edits, size] : cases) EXPECT_EQ(sizeOf(edits), size) << name;
}

TEST(AdaptiveBarMeasurements, TheBarStandsStillWhileTurnsChange)
{
    const auto listening = [](AdaptiveBarState& state) { state.liveControl.isListening = true; };
    const auto thinking = [](AdaptiveBarState& state) { state.liveControl.isThinking = true; };
    const QSize size = sizeOf({inSession, opened, card});
    EXPECT_EQ(sizeOf({inSession, opened, card, listening}), size);
    EXPECT_EQ(sizeOf({inSession, opened, card, thinking}), size);
}

TEST(AdaptiveBarMeasurements, ACardGrowsWithItsTextsUpToALimit)
{
    AdaptiveBarState state;
    const auto height = [&state] { return nowSurfaceBaseHeight(state, textHeight); };
    AdaptiveBarRichCard& card = state.content.card;
    EXPECT_EQ(height(), 100);
    card.bodyText = QString("two lines of words ").repeated(5);
    EXPECT_EQ(height(), 58 + 40 + 50);
    card.copyableTitleText = "Copy";
    EXPECT_EQ(height(), 148) << "a title without a text";
    card.copyableText = "ls";
    EXPECT_EQ(height(), 148 + 8 + 54 + 18);
    card.linkTitleText = "More";
    EXPECT_EQ(height(), 228 + 38);
    card.answerDetailText = QString("line\n").repeated(20) + "end";
    EXPECT_EQ(height(), 356);
    state.content.textPromptLineCount = 2;
    EXPECT_EQ(height(), 372);
}

TEST(AdaptiveBarMeasurements, ATranscriptHasRoomForItsLastEntries)
{
    AdaptiveBarState state;
    transcript(state);
    state.content.isTranscriptExpanded = false;
    EXPECT_EQ(transcriptListHeight(state, textHeight), 84);
    state.content.transcriptEntries.resize(1);
    EXPECT_EQ(transcriptHeight(state, textHeight), 37 + 7);
    state.content.isTranscriptExpanded = true;
    EXPECT_EQ(transcriptHeight(state, textHeight), 118 + 7);
    state.content.transcriptEntries.resize(6);
    EXPECT_EQ(transcriptHeight(state, textHeight), 220 + 31);
}
