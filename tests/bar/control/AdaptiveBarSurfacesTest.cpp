#include "BarStates.h"

namespace {

TEST(AdaptiveBarSurfacesTest, PlanAndCardDontPushEachOtherAside)
{
    AdaptiveBarState state = barWithPlan();
    ASSERT_EQ(state.content.selectedSurface, Tab::Plan);
    selectSurface(state, Tab::Now);
    EXPECT_EQ(state.content.selectedSurface, Tab::Plan);
    EXPECT_EQ(tabsWithNews(state), std::set{Tab::Now});
    state.content.selectedSurface = Tab::Now;
    selectSurface(state, Tab::Now);
    EXPECT_TRUE(tabsWithNews(state).empty());
    selectSurface(state, Tab::Plan);
    EXPECT_EQ(state.content.selectedSurface, Tab::Now);
    selectSurface(state, Tab::Plan, SurfaceSelection::PrefersPlan);
    EXPECT_EQ(state.content.selectedSurface, Tab::Plan);
}

TEST(AdaptiveBarSurfacesTest, TheUsersTabStaysUntilOtherContentComes)
{
    AdaptiveBarState state = connectedBar();
    applyGuideDirective(state, guideCard("One"));
    selectSurfaceByUser(state, Tab::Transcript);
    applyGuideDirective(state, guideCard("Two"));
    EXPECT_EQ(state.content.selectedSurface, Tab::Transcript);
    EXPECT_EQ(tabsWithNews(state), std::set{Tab::Now});
    selectSurface(state, Tab::Now, SurfaceSelection::NewContent);
    EXPECT_EQ(state.content.selectedSurface, Tab::Now);
}

TEST(AdaptiveBarSurfacesTest, OpensWithWhatThereIs)
{
    struct Case {
        const char* name;
        std::function<void(AdaptiveBarState&)> fill;
        Mode mode;
    };
    for (const Case& c : std::vector<Case>{
             {"nothing, and no way to type",
                 [](auto& state) { state.content.canUseScreenAnalysisTextPrompt = false; },
                 Mode::Minimized},
             {"nothing, but a question can be typed", [](auto&) {}, Mode::RichCard},
             {"a summary", [](auto& state) { state.liveControl.latestSessionSummary.emplace(); },
                 Mode::Minimized},
             {"a transcript",
                 [](auto& state) {
                     updateLiveTranscriptEntries(state, {{.id = 1, .text = "Hello"}});
                 },
                 Mode::RichCard},
             {"a text", [](auto& state) { state.content.content = "Text"; }, Mode::TextBar},
             {"steps", [](auto& state) { state.content.allSteps = {"One"}; }, Mode::Steps},
             {"a card with a link only", [](auto& state) { state.content.card.linkURL = "x"; },
                 Mode::RichCard}}) {
        AdaptiveBarState state = idleBar();
        c.fill(state);
        expand(state);
        EXPECT_EQ(state.content.mode, c.mode) << c.name;
    }
}

TEST(AdaptiveBarSurfacesTest, ARestoredPlanWaitsInTheSmallBarAndOpensFirst)
{
    AdaptiveBarState state = idleBar();
    const auto plan = planOf(tasks({TaskStatus::Done, TaskStatus::Pending}));
    applyTodoPlanDirective(state, plan, PlanOrigin::RestoredForResume);
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    EXPECT_EQ(minimizeToggleTitleText(state), "Resume plan");
    EXPECT_EQ(minimizedText(state), std::nullopt);
    expand(state);
    EXPECT_EQ(state.content.mode, Mode::RichCard);
    EXPECT_EQ(state.content.selectedSurface, Tab::Plan);
    EXPECT_EQ(state.content.card.bodyText, "Task 2");
    EXPECT_FALSE(state.plan.isPlanRestoredForResume);
}

TEST(AdaptiveBarSurfacesTest, StepsStayWithinTheirList)
{
    AdaptiveBarState state;
    showStep(state, 0);
    EXPECT_EQ(state.content.mode, Mode::Minimized);
    state.content.allSteps = {"a", "b", "c", "d"};
    state.content.stepCount = 4;
    for (const auto& [index, text] :
        std::vector<std::pair<qint64, QString>>{{-3, "a"}, {9, "d"}, {1, "b"}}) {
        showStep(state, index);
        EXPECT_EQ(state.content.content, text);
    }
    showNextStep(state);
    showNextStep(state);
    showNextStep(state);
    EXPECT_EQ(state.content.content, "d");
    showPreviousStep(state);
    EXPECT_EQ(state.content.content, "c");
}

TEST(AdaptiveBarSurfacesTest, TranscriptKeepsSixCleanedEntries)
{
    using enum GeminiLiveTranscriptSpeaker;
    std::vector<GeminiLiveTranscriptEntry> entries;
    for (int id = 0; id < 8; ++id) entries.push_back({.id = id, .text = QString::number(id)});
    entries[7].text = "Function call\n  arguments"; // as typed
    entries.push_back({.id = 8, .speaker = Gemini, .text = "  Two<ctrl46>\n\n  words "});
    entries.push_back({.id = 9, .speaker = Gemini, .text = "<ctrl46>"});
    entries.push_back({.id = 10, .speaker = Gemini, .text = "[quillfern context]"});
    AdaptiveBarState state = connectedBar();
    updateLiveTranscriptEntries(state, entries);
    ASSERT_EQ(state.content.transcriptEntries.size(), 6u);
    EXPECT_EQ(state.content.transcriptEntries.back().text, "Two words");
    EXPECT_EQ(state.content.transcriptEntries[4].text, entries[7].text);
    EXPECT_TRUE(state.content.isTranscriptExpanded);

    setTranscriptExpanded(state, false);
    updateLiveTranscriptEntries(state, entries);
    EXPECT_FALSE(state.content.isTranscriptExpanded);
    EXPECT_EQ(visibleTranscriptEntries(state).size(), 2u);
    updateLiveTranscriptEntries(state, {entries[0], entries[1]});
    setTranscriptExpanded(state, true); // nothing more to show
    EXPECT_FALSE(state.content.isTranscriptExpanded);
}

TEST(AdaptiveBarSurfacesTest, ReturnsFromThePointerToWhatThereIs)
{
    AdaptiveBarState state = barWithPlan();
    state.content.mode = Mode::Pointer;
    state.position.postPointerPanelNormalizedPosition = QPointF(0.2, 0.3);
    returnFromPointerMode(state);
    EXPECT_EQ(state.content.mode, Mode::RichCard);
    EXPECT_EQ(state.position.normalizedPosition, QPointF(0.2, 0.3));
}

}
