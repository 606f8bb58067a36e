#include "bar/control/AdaptiveBarManager.h"

#include <gtest/gtest.h>

namespace {

TEST(AdaptiveBarStateTest, StartsHiddenAndSmallAtTheTop)
{
    const AdaptiveBarState state;
    EXPECT_FALSE(state.position.isVisible);
    EXPECT_EQ(state.content.mode, AdaptiveBarMode::Minimized);
    EXPECT_EQ(state.position.normalizedPosition, QPointF(0.5, 1));
}

}
