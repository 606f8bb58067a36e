#include "OnboardingStep.h"

using Step = OnboardingStep;

const std::vector<Step>& orderedOnboardingSteps()
{
    static const std::vector<Step> steps = {Step::SignIn, Step::Promise, Step::Role,
        Step::ScreenAccess, Step::Microphone, Step::FirstSession};
    return steps;
}

std::optional<Step> onboardingStepMovedBy(Step step, int offset)
{
    if (step == Step::Home) {
        if (offset > 0) return Step::FirstSession;
        step = Step::FirstSession;
    }
    const std::vector<Step>& steps = orderedOnboardingSteps();
    const auto index = std::ranges::find(steps, step) - steps.begin() + offset;
    if (index < 0 || index >= std::ssize(steps)) return std::nullopt;
    return steps[std::size_t(index)];
}
