#pragma once

#include "bar/control/AdaptiveBarState.h"

// The made-up states of webui/dev/adaptiveBar.ts as the program has them, and a few more.

using BarEdits = std::vector<std::function<void(AdaptiveBarState&)>>;

inline AdaptiveBarState barWith(const BarEdits& edits)
{
    AdaptiveBarState state;
    for (const auto& edit : edits) edit(state);
    return state;
}

inline void inSession(AdaptiveBarState& state)
{
    state.liveControl.liveSessionStatus = GeminiLiveSessionStatus::Connected;
}
inline void connecting(AdaptiveBarState& state)
{
    state.liveControl.liveSessionStatus = GeminiLiveSessionStatus::Connecting;
}
inline void inProject(AdaptiveBarState& state)
{
    state.liveControl.currentProjectTitle = "Portfolio site";
}
inline void ready(AdaptiveBarState& state)
{
    state.liveControl.canStartLiveSession = true;
    state.content.canUseScreenAnalysisTextPrompt = true;
}
inline void folded(AdaptiveBarState& state) { state.content.isMinimizedTextCollapsed = true; }
inline void waysToStart(AdaptiveBarState& state)
{
    state.liveControl.canStartLiveSession = true;
    state.liveControl.isLiveStartChooserPresented = true;
    state.content.canUseScreenAnalysisTextPrompt = true;
}
inline void notice(AdaptiveBarState& state)
{
    state.liveControl.liveSessionNotice = {"The connection was lost. Your plan is saved."};
}
inline void question(AdaptiveBarState& state) { state.content.isMinimizedTextPromptVisible = true; }
inline void twoLines(AdaptiveBarState& state) { state.content.textPromptLineCount = 2; }

inline void opened(AdaptiveBarState& state) { state.content.mode = AdaptiveBarMode::RichCard; }
inline void chips(AdaptiveBarState& state)
{
    state.plan.pendingQuickActionLabelText = "Explain why";
}
inline void card(AdaptiveBarState& state)
{
    state.content.card = {.titleText = "Point the build at the right folder",
        .bodyText = "The export stops because it looks for the pages in public, but the last build "
                    "wrote them to dist/web. Change the path once and both scripts will find them.",
        .copyableText = "export OUTPUT_DIR=dist/web\nnpm run export",
        .linkURL = "https://example.org/export",
        .linkTitleText = "How the export finds its files",
        .source = AdaptiveBarRichCardSource::ActionCard};
}
inline void inChinese(AdaptiveBarState& state)
{
    state.content.card.titleText = "把輸出路徑改成正確的資料夾";
    state.content.card.bodyText = "匯出停下來，是因為它在 public 找頁面，但上次建置把檔案寫到了 "
                                  "dist/web。改一次路徑，兩個指令就都找得到。";
    state.content.card.linkTitleText = "匯出如何尋找檔案";
}
inline void deepThinking(AdaptiveBarState& state)
{
    state.content.deepThinkingProgress =
        AdaptiveBarDeepThinkingProgress::of(AdaptiveBarDeepThinkingProgressKind::Reasoning,
            AdaptiveBarDeepThinkingProgressPhase::ReadingSources);
    state.liveControl.isThinking = true;
}
inline void longAnswerToCome(AdaptiveBarState& state)
{
    state.content.card = {.titleText = "Compare the two hosting plans",
        .bodyText = "You can keep working. The answer appears here and is read out when it is "
                    "ready.",
        .source = AdaptiveBarRichCardSource::ActionCard};
}
inline void plan(AdaptiveBarState& state)
{
    state.content.selectedSurface = AdaptiveBarSurfaceTab::Plan;
    state.plan.planTasks.assign(6, {.labelText = "Add the contact form"});
    state.plan.currentTaskIndex = 2;
    state.plan.planTasks[2] = {.labelText = "Point the build at dist/web",
        .detailText = "Change OUTPUT_DIR, then run the export again."};
}
inline void allSteps(AdaptiveBarState& state) { state.plan.isStepsExpanded = true; }
inline void transcript(AdaptiveBarState& state)
{
    using enum GeminiLiveTranscriptSpeaker;
    state.content.selectedSurface = AdaptiveBarSurfaceTab::Transcript;
    state.content.transcriptEntries = {{1, User, "Why does the export stop after the second page?"},
        {2, Gemini,
            "It looks in the wrong folder. I have put the two lines to change on the Now card."},
        {3, User, "And if I want to keep both folders?"},
        {4, Gemini, "Then set the path for the export only. The preview can stay on public."}};
}
inline void onNow(AdaptiveBarState& state)
{
    state.content.selectedSurface = AdaptiveBarSurfaceTab::Now;
}
inline void shortCard(AdaptiveBarState& state)
{
    state.content.card = {.titleText = "Point the build at the right folder",
        .bodyText = "Change OUTPUT_DIR, then run the export again.",
        .source = AdaptiveBarRichCardSource::ActionCard};
}
inline void thoughtOut(AdaptiveBarState& state)
{
    state.content.card = {.titleText = "Which host suits a small site?",
        .bodyText = "The smaller plan is enough, and you can change it every month.",
        .answerDetailText = "Both plans have the same speed. The larger one only adds mailboxes."
                            "\n\nSources:\n- example.org: https://vertexaisearch.cloud.google.com/"
                            "grounding-api-redirect/"
            + QString("AUZIYQH-x_7").repeated(20),
        .source = AdaptiveBarRichCardSource::ActionCard};
}
inline void code(AdaptiveBarState& state)
{
    state.content.card = {.titleText = "How do I rename all pictures?",
        .bodyText = "Run this in their folder:",
        .answerDetailText = "from pathlib import Path\n\n"
                            "for number, picture in enumerate(Path().glob('*.jpg')):\n"
                            "    if picture.is_file():\n"
                            "        picture.rename(f'{number}.jpg')",
        .source = AdaptiveBarRichCardSource::ActionCard};
}
inline void aboutScreen(AdaptiveBarState& state)
{
    state.content.selectedSurface = AdaptiveBarSurfaceTab::Transcript;
    state.content.screenQuestionAnswerPreview = {
        .questionText = "Which of these two invoices is still open?", .isLoading = true};
}
inline void answer(AdaptiveBarState& state)
{
    state.content.screenQuestionAnswerPreview->isLoading = false;
    state.content.screenQuestionAnswerPreview->answerText =
        "The second one, 2026-118. It was due on 12 December and has no payment date; the first "
        "was paid on the 3rd.";
}
inline void earlierQuestions(AdaptiveBarState& state)
{
    state.content.isScreenQuestionTranscriptHidden = false;
    state.screenQuestionThread = {{.questionText = "Who sent these invoices?",
        .answerText = "Both came from the printing house, one in November and one in December."}};
}
inline void steps(AdaptiveBarState& state)
{
    state.content.mode = AdaptiveBarMode::Steps;
    state.content.content = "Choose “Use this folder” and keep the name as it is.";
}
inline void text(AdaptiveBarState& state)
{
    state.content.mode = AdaptiveBarMode::TextBar;
    state.content.content = "Open the Network tab, then reload the page. The red line is the "
                            "request that fails.";
}

inline void endQuestion(AdaptiveBarState& state)
{
    state.liveControl.isEndLiveSessionConfirmationPresented = true;
}
inline void countdown(AdaptiveBarState& state)
{
    state.liveControl.idleAutoEndWarningRemainingSeconds = 24;
}
inline void summarizing(AdaptiveBarState& state)
{
    state.liveControl.sessionSummaryState = {GeminiLiveSessionSummaryState::Summarizing, {}};
}
inline void summaryFailed(AdaptiveBarState& state)
{
    state.liveControl.sessionSummaryState = {GeminiLiveSessionSummaryState::Failed,
        "The service did not answer. Your plan is unchanged."};
}
inline void summary(AdaptiveBarState& state)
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

inline void lost(AdaptiveBarState& state)
{
    state.liveControl.isConnectionLost = true;
    state.liveControl.latestSessionSummary =
        GeminiLiveSessionSummary{.titleText = GeminiLiveSessionSummary::memoryTitle(),
            .nextSteps = {"Continue: Add the contact form"}}
            .forReading();
}

inline void signInLost(AdaptiveBarState& state)
{
    state.liveControl.canStartLiveSession = state.liveControl.isSignInLost = true;
    state.liveControl.liveSessionNotice = {
        .messageText = "Your sign-in has ended. Sign in again, so that your sessions are saved."};
}

inline std::map<QString, BarEdits> barPictures()
{
    return {{"ready", {ready}}, {"waysToStart", {waysToStart}}, {"project", {ready, inProject}},
        {"question", {ready, question}}, {"longQuestion", {ready, question, twoLines}},
        {"afterQuestion", {ready, aboutScreen}}, {"listening", {inSession, card}},
        {"connecting", {connecting}}, {"notice", {notice}}, {"signInLost", {signInLost}},
        {"folded", {ready, folded}}, {"card", {inSession, opened, card}},
        {"cardZh", {inSession, opened, card, inChinese}},
        {"chipPressed", {inSession, opened, card, chips}},
        {"exchange", {inSession, opened, transcript, onNow}},
        {"answeredBelowCard", {inSession, opened, transcript, onNow, shortCard, chips}},
        {"thoughtOut", {inSession, opened, thoughtOut, chips}}, {"code", {inSession, opened, code}},
        {"nothing", {opened}}, {"plan", {inSession, opened, plan, chips}},
        {"allSteps", {inSession, opened, plan, allSteps, chips}},
        {"transcript", {inSession, opened, transcript}},
        {"deepThinking", {inSession, opened, deepThinking, longAnswerToCome}},
        {"screenQuestion", {opened, deepThinking, aboutScreen}},
        {"screenAnswer", {opened, aboutScreen, answer}},
        {"talkBelowAnswer", {inSession, opened, transcript, aboutScreen, answer}},
        {"earlierQuestions", {opened, aboutScreen, answer, earlierQuestions}},
        {"steps", {inSession, steps}}, {"textBar", {inSession, text}},
        // These cover every mode.
        {"endQuestion", {inSession, endQuestion, countdown, summarizing}},
        {"idleWarning", {inSession, countdown, summarizing}},
        {"summaryProgress", {inSession, folded, summarizing}}, {"summaryFailure", {summaryFailed}},
        {"summary", {opened, plan, summary}}, {"lost", {opened, lost}}};
}
