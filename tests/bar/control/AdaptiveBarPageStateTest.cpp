#include "bar/control/AdaptiveBarPageState.h"
#include "BarStates.h"

namespace {

using Speaker = GeminiLiveTranscriptSpeaker;
using Summary = GeminiLiveSessionSummaryState;

Json pageOf(const AdaptiveBarState& state) { return adaptiveBarPageState(state, {}, false); }

TEST(AdaptiveBarPageStateTest, TellsThePageWhatTheBarShows)
{
    AdaptiveBarState state = barWithPlan();
    state.liveControl.isThinking = true;
    state.content.deepThinkingProgress =
        AdaptiveBarDeepThinkingProgress::of(AdaptiveBarDeepThinkingProgressKind::Reasoning,
            AdaptiveBarDeepThinkingProgressPhase::Understanding);
    returnScreenQuestion(state, "Which one?");
    const Json page = adaptiveBarPageState(state,
        {.panelSize = {520, 244}, .textPromptColumnWidth = 450, .transcriptReservedHeight = 0},
        true);
    EXPECT_EQ(page["mode"], "richCard");
    EXPECT_EQ(page["activity"]["titleText"], "Thinking...");
    EXPECT_EQ(page["layout"], (Json{{"width", 520.0}, {"height", 244.0}}));
    EXPECT_EQ(page["content"]["richCardSource"], "planTask");
    EXPECT_TRUE(page["content"]["linkURL"].is_null());
    EXPECT_EQ(page["plan"]["tasks"][1],
        (Json{{"id", "2"}, {"labelText", "Task 2"}, {"detailText", nullptr}, {"status", "active"},
            {"index", 1}, {"isActive", true}}));
    EXPECT_EQ(page["liveStatus"]["status"], "connected");
    EXPECT_TRUE(page["deepThinking"]["sourceCount"].is_null());
    EXPECT_EQ(page["session"]["canDiscardWithoutSummary"], true);
    EXPECT_EQ(page["closeAffordance"]["systemImageName"], "stop.fill");
    EXPECT_EQ(page["projectRoute"]["titleText"], "Open Projects");
    EXPECT_EQ(page["textPrompt"]["returnedQuestion"]["text"], "Which one?");
}

TEST(AdaptiveBarPageStateTest, WhoPausesWithoutAMicrophoneCanGoOn)
{
    AdaptiveBarState state = connectedBar();
    state.liveControl.liveListeningMode = GeminiLiveListeningMode::HandsFree;
    state.liveControl.hasMicrophone = false;
    EXPECT_EQ(pageOf(state)["liveStatus"]["connectedTitleText"], "No microphone. You can type.");
    EXPECT_EQ(pageOf(state)["listening"]["isEnabled"], false);
    state.liveControl.isLivePaused = true;
    EXPECT_EQ(pageOf(state)["liveStatus"]["connectedTitleText"], "Live paused");
    EXPECT_EQ(pageOf(state)["listening"]["isEnabled"], true);
}

TEST(AdaptiveBarPageStateTest, ADoneTaskIsNotActive)
{
    AdaptiveBarState state;
    state.plan.planTasks = tasks({TaskStatus::Done, TaskStatus::Pending});
    for (const qsizetype current : {0, 1}) {
        state.plan.currentTaskIndex = current;
        const Json plan = pageOf(state)["plan"];
        EXPECT_EQ(plan["tasks"][0]["isActive"], false);
        EXPECT_EQ(plan["tasks"][1]["isActive"], current == 1);
        EXPECT_EQ(plan["canGoNext"], current == 0);
    }
}

TEST(AdaptiveBarPageStateTest, TheLatestExchange)
{
    const GeminiLiveTranscriptEntry question{1, Speaker::User, "Why?"};
    const GeminiLiveTranscriptEntry answer{2, Speaker::Gemini, "So."};
    const GeminiLiveTranscriptEntry next{3, Speaker::User, "And?"};
    struct Case {
        std::vector<GeminiLiveTranscriptEntry> said;
        std::optional<qint64> inFlight;
        Json user;
        Json assistant;
        std::size_t count;
    };
    for (const Case& c : std::vector<Case>{{{}, {}, {}, {}, 0}, {{question, answer}, {}, 1, 2, 2},
             {{question, answer, next}, {}, 3, {}, 2}, {{question, answer, next}, 3, 1, 2, 2},
             {{answer}, {}, {}, 2, 1}}) {
        AdaptiveBarState state;
        state.content.transcriptEntries = c.said;
        state.content.inFlightTranscriptEntryID = c.inFlight;
        const Json exchange = pageOf(state)["recentExchange"];
        const auto idOf = [](const Json& entry) { return entry.is_null() ? Json() : entry["id"]; };
        EXPECT_EQ(idOf(exchange["userEntry"]), c.user);
        EXPECT_EQ(idOf(exchange["assistantEntry"]), c.assistant);
        EXPECT_EQ(exchange["entries"].size(), c.count);
    }
}

TEST(AdaptiveBarPageStateTest, TheWholeTalkIsOnlySentWhenItIsOver)
{
    AdaptiveBarState state = connectedBar();
    state.content.sessionTranscript.lastEntry = {.id = 1, .text = "Hello"};
    EXPECT_TRUE(pageOf(state)["transcript"]["sessionEntries"].empty());
    state.liveControl.liveSessionStatus = Status::Stopping;
    EXPECT_EQ(pageOf(state)["transcript"]["sessionEntries"].size(), 1);
}

TEST(AdaptiveBarPageStateTest, OneThingCoversTheBar)
{
    AdaptiveBarState state = connectedBar();
    EXPECT_TRUE(adaptiveBarOverlayName(state).is_null());
    state.liveControl.sessionSummaryState = {.phase = Summary::Failed, .message = "Offline"};
    EXPECT_EQ(adaptiveBarOverlayName(state), "summaryFailure");
    EXPECT_EQ(pageOf(state)["session"]["summaryErrorMessage"], "Offline");
    state.liveControl.latestSessionSummary.emplace();
    EXPECT_EQ(adaptiveBarOverlayName(state), "summary");
    state.liveControl.idleAutoEndWarningRemainingSeconds = 9;
    EXPECT_EQ(adaptiveBarOverlayName(state), "idleWarning");
    presentEndLiveSessionConfirmation(state, AfterSession::KeepBar);
    EXPECT_EQ(adaptiveBarOverlayName(state), "sessionEndConfirm");
}

TEST(AdaptiveBarPageStateTest, TheStripNamesTabsAndStatus)
{
    AdaptiveBarState state = connectedBar();
    state.content.transcriptEntries = {{.id = 4, .text = "Hel"}};
    state.content.inFlightTranscriptEntryID = 4;
    Json menu = adaptiveBarMenuPageState(state);
    EXPECT_EQ(menu["tabs"][0]["hasContent"], false);
    EXPECT_EQ(menu["tabs"][2]["hasContent"], true);
    EXPECT_EQ(menu["statusText"], "Live session active");
    applyInteractionPhase(state, Phase::Speaking);
    EXPECT_EQ(adaptiveBarMenuPageState(state)["statusText"], "Speaking");
    state.liveControl.liveSessionNotice = {{"Reconnecting"}};
    EXPECT_EQ(adaptiveBarMenuPageState(state)["statusText"], "Speaking");
    state.liveControl.liveSessionNotice = {{"No credit", true}};
    EXPECT_EQ(adaptiveBarMenuPageState(state)["statusText"], "No credit");
    EXPECT_EQ(minimizedText(state), "No credit");
    state.liveControl = {};
    EXPECT_EQ(adaptiveBarMenuPageState(state)["statusText"], "Off");
}

}
