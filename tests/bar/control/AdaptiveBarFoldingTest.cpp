#include "bar/control/AdaptiveBarFolding.h"

#include "BarStates.h"
#include "support/AdaptiveBarStage.h"

namespace {

class AdaptiveBarFoldingTest : public testing::Test, protected AdaptiveBarStage {
protected:
    AdaptiveBarFoldingTest()
    {
        session->start();
        run();
        bar.change(presentSessionStartCard, std::nullopt);
    }
    bool isOpen() const { return isOpenCard(shown()); }

    const QRect large{100, 90, 1720, 900};
    const QRect small{800, 10, 320, 600};
    Published<std::vector<QRect>> panels;
    AdaptiveBarFolding folding{
        bar, panels, [this] { return screens; }, [](const QString&, auto, double) { return 20.0; }};
};

TEST_F(AdaptiveBarFoldingTest, FoldsOnlyForAsLongAsThereIsNoRoom)
{
    panels.set({small});
    EXPECT_TRUE(isOpen());
    panels.set({small, large});
    EXPECT_FALSE(isOpen());
    bar.change(expand); // as by a plan that the panel has made
    EXPECT_FALSE(isOpen());
    panels.set({large});
    EXPECT_FALSE(isOpen());
    panels.set({});
    EXPECT_TRUE(isOpen());
}

TEST_F(AdaptiveBarFoldingTest, WhatTheUserDoesWithTheBarCounts)
{
    panels.set({large});
    folding.noteUse();
    bar.toggleExpandOrMinimize();
    EXPECT_TRUE(isOpen());
    bar.minimize();
    panels.set({});
    EXPECT_FALSE(isOpen());

    bar.toggleExpandOrMinimize();
    panels.set({large});
    EXPECT_FALSE(isOpen()) << "the next panel";
    bar.change(setMinimizedTextCollapsed, true);
    panels.set({});
    EXPECT_FALSE(isOpen()) << "the leaf";

    bar.change(expand); // as by the model's card
    panels.set({large});
    panels.set({});
    EXPECT_TRUE(isOpen());
}

TEST_F(AdaptiveBarFoldingTest, OpensAgainAsItWasOrWithANewAnswer)
{
    using enum GeminiLiveTranscriptSpeaker;
    bar.change(applyTodoPlanDirective, planOf(tasks({TaskStatus::Active})), PlanOrigin::Live);
    std::vector<GeminiLiveTranscriptEntry> said = {{1, User, "Why?"}, {2, Gemini, "Because"}};
    bar.change(updateLiveTranscriptEntries, said);
    bar.change(selectSurfaceByUser, Tab::Plan);
    const AdaptiveBarContentModel open = shown().content;
    ASSERT_TRUE(newestAnswer(shown()));
    panels.set({large});
    EXPECT_FALSE(isOpen());
    panels.set({});
    EXPECT_TRUE(shown().content == open);

    panels.set({large});
    said.push_back({3, User, "And how?"});
    said.push_back({4, Gemini, "Like this"});
    bar.change(updateLiveTranscriptEntries, said);
    panels.set({});
    EXPECT_TRUE(showsTranscript(shown()));
}

TEST_F(AdaptiveBarFoldingTest, LeavesAQuestionOpenAndBringsNoClosedBarBack)
{
    panels.set({large});
    bar.closeFromSideControl();
    EXPECT_NE(shown().content.mode, Mode::Minimized);
    bar.change(cancelEndLiveSessionConfirmation);

    bar.change(expand);
    bar.change(hideAndReset);
    panels.set({});
    EXPECT_FALSE(shown().position.isVisible);
}

}
