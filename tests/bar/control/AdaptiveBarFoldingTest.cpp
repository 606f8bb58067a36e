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
