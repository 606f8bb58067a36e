#include "BarStates.h"

namespace {

using Summary = GeminiLiveSessionSummaryState;

const GeminiLiveSessionSummary summary{.summaryText = "We did it"};

TEST(AdaptiveBarSessionTest, AnEndWithoutSummaryEmptiesTheBar)
{
    for (const Status& end : {Status(Status::Stopping), Status::failed("No network")}) {
        AdaptiveBarState state = barWithPlan();
        presentEndLiveSessionConfirmation(state, AfterSession::KeepBar);
        applyLiveStatus(state, end, {});
        EXPECT_EQ(state.content.mode, Mode::Minimized);
        EXPECT_TRUE(state.plan.isPlanRestoredForResume);
        EXPECT_FALSE(shouldShowSessionEndSurface(state));
        EXPECT_EQ(state.modeBeforeEndLiveSessionConfirmation, std::nullopt);
        EXPECT_TRUE(state.position.isVisible);
    }
}

TEST(AdaptiveBarSessionTest, ASummaryBeingWrittenKeepsTheBar)
{
    AdaptiveBarState state = barWithPlan();
    applySummaryState(state, {.phase = Summary::Summarizing});
    applyLiveStatus(state, Status::Stopping, {});
    EXPECT_EQ(state.content.mode, Mode::RichCard);
    EXPECT_FALSE(state.plan.planTasks.empty());
    applyLatestSummary(state, summary);
    applySummaryState(state, {.phase = Summary::Available});
    applyLiveStatus(state, Status::Disconnected, {});
    EXPECT_EQ(state.liveControl.latestSessionSummary, summary);
    EXPECT_EQ(state.content.mode, Mode::RichCard);
    dismissSessionSummary(state);
    EXPECT_FALSE(shouldShowSessionEndSurface(state));
    EXPECT_EQ(state.content.mode, Mode::Minimized);
}

TEST(AdaptiveBarSessionTest, NoSummaryIsPromisedThatNobodyWrites)
{
    AdaptiveBarState state = connectedBar();
    presentEndLiveSessionConfirmation(state, AfterSession::KeepBar);
    AdaptiveBarState other = state;
    showSummaryOrReset(state, {}, {});
    EXPECT_FALSE(shouldShowSessionEndSurface(state));
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    showSummaryOrReset(other, {.phase = Summary::Summarizing}, {});
    EXPECT_TRUE(shouldShowSessionEndSurface(other));
    EXPECT_FALSE(other.liveControl.isEndLiveSessionConfirmationPresented);
}

TEST(AdaptiveBarSessionTest, ABarWithoutACompanionStaysAway)
{
    AdaptiveBarState state = connectedBar();
    state.position.isVisible = false;
    state.isCompanionStarted = false;
    applyLiveStatus(state, Status::Stopping, {});
    applyLatestSummary(state, summary);
    dismissSessionSummary(state);
    EXPECT_FALSE(state.position.isVisible);
}

TEST(AdaptiveBarSessionTest, TheCountdownGivesTheBarBack)
{
    AdaptiveBarState state = connectedBar();
    for (const int seconds : {30, 29, 28}) setIdleAutoEndWarning(state, seconds);
    EXPECT_EQ(state.content.mode, Mode::RichCard);
    AdaptiveBarState asked = state;
    setIdleAutoEndWarning(state, std::nullopt);
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    presentEndLiveSessionConfirmation(asked, AfterSession::KeepBar);
    setIdleAutoEndWarning(asked, std::nullopt);
    EXPECT_EQ(asked.content.mode, Mode::RichCard);
}

TEST(AdaptiveBarSessionTest, TheCountdownGivesTheBarBackThatAQuestionHadOpened)
{
    AdaptiveBarState state = connectedBar();
    presentEndLiveSessionConfirmation(state, AfterSession::KeepBar);
    setIdleAutoEndWarning(state, 30);
    cancelEndLiveSessionConfirmation(state);
    setIdleAutoEndWarning(state, 29);
    setIdleAutoEndWarning(state, std::nullopt);
    EXPECT_EQ(state.content.mode, Mode::Minimized);
}

TEST(AdaptiveBarSessionTest, WhoIsAskedStaysAsChosenWhileItCanBeAsked)
{
    AdaptiveBarState state = barWithPlan();
    const auto modeAfter = [&state](const ScreenQuestionAvailability& screenQuestions) {
        refreshTextPromptAvailability(state, screenQuestions);
        return state.content.textPromptMode;
    };
    state.content.textPromptMode = AdaptiveBarTextPromptMode::ScreenAnalysis;
    EXPECT_EQ(modeAfter({.canAsk = true}), AdaptiveBarTextPromptMode::ScreenAnalysis);
    EXPECT_EQ(modeAfter({.canAsk = false}), AdaptiveBarTextPromptMode::GeminiLive);
}

TEST(AdaptiveBarSessionTest, KeepingTheSessionRestoresTheFirstMode)
{
    AdaptiveBarState state = connectedBar();
    presentEndLiveSessionConfirmation(state, AfterSession::KeepBar);
    presentEndLiveSessionConfirmation(state, AfterSession::HideBar);
    cancelEndLiveSessionConfirmation(state);
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    EXPECT_FALSE(state.shouldHideOverlayAfterEndingLiveSession);

    AdaptiveBarState idle = idleBar();
    const AdaptiveBarState before = idle;
    presentEndLiveSessionConfirmation(idle, AfterSession::KeepBar);
    EXPECT_EQ(idle, before);
}

}
