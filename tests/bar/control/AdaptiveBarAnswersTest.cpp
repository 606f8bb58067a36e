#include "BarStates.h"

namespace {

TEST(AdaptiveBarAnswersTest, TheSmallBarsOneLine)
{
    using Fill = std::function<void(AdaptiveBarState&)>;
    for (const auto& [text, fill] :
        std::vector<std::pair<std::optional<QString>, Fill>>{{std::nullopt, [](auto&) {}},
            {"Lost", [](auto& state) { state.liveControl.liveSessionNotice = {{"Lost"}}; }},
            {"Body",
                [](auto& state) {
                    state.content.card = {
                        .titleText = "", .bodyText = "Body", .source = Source::ActionCard};
                }},
            {"Task 2",
                [](auto& state) {
                    state.plan.planTasks = tasks({TaskStatus::Done, TaskStatus::Active});
                    state.plan.currentTaskIndex = 1;
                    state.content.card.source = Source::ActionCard;
                }},
            {"Answer", [](auto& state) {
                 state.plan.planTasks = tasks({TaskStatus::Active});
                 state.content.card = {.titleText = "Answer", .source = Source::ScreenAnalysis};
             }}}) {
        AdaptiveBarState state = idleBar();
        fill(state);
        EXPECT_EQ(minimizedText(state), text);
        EXPECT_EQ(showsMinimizedTextPromptAffordance(state), !text);
    }
}

TEST(AdaptiveBarAnswersTest, OffersToTypeWhereItCanBeAnswered)
{
    struct Case {
        Status status;
        bool canAsk;
        bool isWanted;
        bool canSubmit;
        bool showsPrompt;
    };
    for (const Case& c : std::vector<Case>{{Status::Disconnected, true, false, true, false},
             {Status::Disconnected, true, true, true, true},
             {Status::Disconnected, false, true, false, false},
             {Status::Connecting, true, true, true, false},
             {Status::Connected, false, false, true, true},
             {Status::Stopping, true, true, true, false}}) {
        AdaptiveBarState state = idleBar();
        state.liveControl.liveSessionStatus = c.status;
        state.content.canUseScreenAnalysisTextPrompt = c.canAsk;
        state.content.isMinimizedTextPromptVisible = c.isWanted;
        EXPECT_EQ(canSubmitTextPrompt(state), c.canSubmit);
        EXPECT_EQ(showsMinimizedTextPrompt(state), c.showsPrompt);
    }
}

TEST(AdaptiveBarAnswersTest, WaysToStart)
{
    AdaptiveBarState state = idleBar();
    EXPECT_TRUE(showsLiveStartChooserControl(state));
    EXPECT_EQ(liveStartContext(state).options.size(), 3u);
    state.liveControl.hasSessionInstructions = true;
    state.liveControl.activeGuidedProjectName = " Garden ";
    state.liveControl.activeGuidedProjectSummary = " Beds ";
    const auto options = liveStartContext(state).options;
    ASSERT_EQ(options.size(), 4u);
    EXPECT_EQ(options[0].labelText, "Start Garden");
    EXPECT_EQ(options[0].helpText, "Start the loaded guided project.\nGarden\nBeds");
    EXPECT_FALSE(options[0].isDefault);
    EXPECT_TRUE(options[1].isDefault);
    EXPECT_TRUE(options[1].isEnabled);
    state.liveControl.canStartLiveSession = false;
    EXPECT_FALSE(liveStartContext(state).options[1].isEnabled);
}

TEST(AdaptiveBarAnswersTest, TitlesOfARunningSession)
{
    AdaptiveBarState state = connectedBar();
    AdaptiveBarLiveControlModel& live = state.liveControl;
    EXPECT_EQ(liveControlConnectedTitleText(state), "Live session active");
    live.liveListeningMode = GeminiLiveListeningMode::PushToTalk;
    live.liveShortcutPrimaryDisplayText = "Alt + Shift";
    EXPECT_EQ(liveControlConnectedTitleText(state), "Hold Alt + Shift and say your goal");
    live.currentProjectTitle = "Garden";
    live.isLivePaused = true;
    EXPECT_EQ(liveControlConnectedTitleText(state), "Garden");
    live.liveListeningMode = GeminiLiveListeningMode::HandsFree;
    EXPECT_EQ(liveControlConnectedTitleText(state), "Live paused");
    EXPECT_EQ(closeControlTitleText(state), "End Live Session");
    live.currentProjectSummary = "";
    EXPECT_EQ(currentProjectRouteHelpText(state), "Open current project\nGarden");
}

TEST(AdaptiveBarAnswersTest, TellsTheModelWhatIsToBeSeen)
{
    AdaptiveBarState state = connectedBar();
    EXPECT_EQ(visibleBarContextText(state), std::nullopt);
    applyGuideDirective(state,
        {.titleText = "",
            .bodyText = "Run it",
            .copyableTitleText = "Command",
            .copyableText = "make",
            .shouldShowPanel = true});
    EXPECT_EQ(visibleBarContextText(state),
        "Body: Run it\nCopyable title: Command\nCopyable text:\nmake\n"
        "Quick actions: Explain this, Best practice, Give options");
    state.position.isVisible = false;
    EXPECT_EQ(visibleBarContextText(state), std::nullopt);
}

TEST(AdaptiveBarAnswersTest, ListsAThreadWithTheAnswerOnShowOnce)
{
    AdaptiveBarState state = idleBar();
    presentScreenQuestionAnswer(state, {"Second?", "Yes", false});
    EXPECT_FALSE(isScreenQuestionTranscriptAvailable(state));
    state.screenQuestionThread = {{.questionText = "First?", .answerText = "No"}};
    ASSERT_EQ(screenQuestionTranscriptMessages(state).size(), 4u);
    EXPECT_EQ(screenQuestionTranscriptMessages(state)[2].id, "preview-question");
    EXPECT_TRUE(isScreenQuestionTranscriptAvailable(state));
    state.screenQuestionThread.push_back({.questionText = "Second?", .answerText = "Yes"});
    EXPECT_EQ(screenQuestionTranscriptMessages(state).size(), 4u);
    selectSurfaceByUser(state, Tab::Now);
    EXPECT_FALSE(isScreenQuestionTranscriptAvailable(state));
}

}
