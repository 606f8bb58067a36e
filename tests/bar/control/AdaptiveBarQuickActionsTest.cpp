#include "BarStates.h"

namespace {

const std::vector<GeminiLiveAdaptiveBarQuickAction> two = {
    {ActionID::Summarize, "Sum up"}, {ActionID::Retry, "Again"}};

TEST(AdaptiveBarQuickActionsTest, ShowsTheModelsChipsOrWhatSuitsTheCard)
{
    struct Case {
        const char* name;
        std::function<void(AdaptiveBarState&)> fill;
        QStringList labels;
    };
    const auto addPlan = [](AdaptiveBarState& state) {
        applyTodoPlanDirective(state, planOf(tasks({TaskStatus::Active})));
    };
    for (const Case& c : std::vector<Case>{{"empty", [](auto&) {}, {}},
             {"model's and a plan",
                 [&](auto& state) {
                     addPlan(state);
                     applyQuickActions(state, {two});
                 },
                 {"Sum up", "Again", "Next"}},
             {"three of the model and a plan",
                 [&](auto& state) {
                     addPlan(state);
                     auto three = two;
                     three.push_back({ActionID::LearnMore, "More"});
                     applyQuickActions(state, {three});
                 },
                 {"Sum up", "Again", "More"}},
             {"answer about the screen",
                 [&](auto& state) {
                     addPlan(state);
                     state.content.card.source = Source::ScreenAnalysis;
                 },
                 {"Explain this", "Give options", "Best practice"}},
             {"speaking",
                 [&](auto& state) {
                     addPlan(state);
                     applyInteractionPhase(state, Phase::Speaking);
                 },
                 {}},
             {"paused",
                 [&](auto& state) {
                     addPlan(state);
                     state.liveControl.isLivePaused = true;
                 },
                 {}},
             {"thinking",
                 [&](auto& state) {
                     applyQuickActions(state, {two});
                     applyInteractionPhase(state, Phase::Thinking);
                 },
                 {}}}) {
        AdaptiveBarState state = connectedBar();
        c.fill(state);
        EXPECT_EQ(labels(visibleQuickActions(state)), c.labels) << c.name;
    }
}

TEST(AdaptiveBarQuickActionsTest, AClickedChipStaysUntilItsAnswerHasEnded)
{
    AdaptiveBarState state = barWithPlan();
    beginQuickAction(state, two[0]);
    applyInteractionPhase(state, Phase::Listening); // before the model has begun
    EXPECT_EQ(state.plan.pendingQuickActionLabelText, "Sum up");
    EXPECT_TRUE(state.liveControl.isThinking);
    updateListeningState(state, true);
    EXPECT_FALSE(state.liveControl.isListening);
    applyInteractionPhase(state, Phase::Thinking);
    applyInteractionPhase(state, Phase::Speaking);
    EXPECT_TRUE(visibleQuickActions(state).empty());
    applyInteractionPhase(state, Phase::Listening);
    EXPECT_EQ(state.plan.pendingQuickActionLabelText, std::nullopt);
    EXPECT_FALSE(visibleQuickActions(state).empty());
}

TEST(AdaptiveBarQuickActionsTest, NewChipsOpenABarWithACard)
{
    AdaptiveBarState state = connectedBar();
    applyQuickActions(state, {two});
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    state.content.card.bodyText = "Card";
    applyQuickActions(state, {.shouldHideActions = true});
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    applyQuickActions(state, {two});
    EXPECT_EQ(state.content.mode, Mode::RichCard);
}

TEST(AdaptiveBarQuickActionsTest, WalksThroughThePlan)
{
    AdaptiveBarState state = barWithPlan(); // at the second of three
    EXPECT_TRUE(showNextTask(state));
    EXPECT_EQ(state.content.card.bodyText, "Task 3");
    const AdaptiveBarState last = state;
    EXPECT_FALSE(showNextTask(state));
    EXPECT_FALSE(jumpToTask(state, 3));
    EXPECT_FALSE(jumpToTask(state, -1));
    EXPECT_EQ(state, last);
    EXPECT_TRUE(jumpToTask(state, 0));
    EXPECT_FALSE(state.plan.isStepsExpanded);
    EXPECT_FALSE(showPreviousTask(state));
}

}
