#include "panels/OnboardingStep.h"

#include <gtest/gtest.h>

using Step = OnboardingStep;

TEST(OnboardingStep, LeadsThroughThePagesInTheirOrder)
{
    struct {
        Step step;
        int offset;
        std::optional<Step> expected;
    } const cases[] = {
        {Step::SignIn, 1, Step::Promise},
        {Step::Promise, 1, Step::Role},
        {Step::Role, 1, Step::ScreenAccess},
        {Step::Microphone, 1, Step::FirstSession},
        {Step::FirstSession, 1, std::nullopt},
        {Step::SignIn, -1, std::nullopt},
        {Step::ScreenAccess, -1, Step::Role},
        {Step::Home, 1, Step::FirstSession},
        {Step::Home, 0, Step::FirstSession},
        {Step::Home, -1, Step::Microphone},
    };
    for (const auto& [step, offset, expected] : cases)
        EXPECT_EQ(onboardingStepMovedBy(step, offset), expected)
            << qPrintable(nameOf(step)) << " " << offset;
}
