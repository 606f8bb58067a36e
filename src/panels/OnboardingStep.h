#pragma once

#include "base/JsonRecord.h"

// The pages that a new user is led through. Home stands for the first session where a step is
// asked for.
enum class OnboardingStep { SignIn, Promise, ScreenAccess, Microphone, Home, FirstSession, Role };

template <>
inline constexpr auto namesOf<OnboardingStep> =
    std::to_array<Name<OnboardingStep>>({{OnboardingStep::SignIn, "signIn"},
        {OnboardingStep::Promise, "promise"}, {OnboardingStep::ScreenAccess, "screenAccess"},
        {OnboardingStep::Microphone, "microphone"}, {OnboardingStep::Home, "home"},
        {OnboardingStep::FirstSession, "firstSession"}, {OnboardingStep::Role, "role"}});

// In the order of the pages.
const std::vector<OnboardingStep>& orderedOnboardingSteps();
// The step that comes so many places later, if there is one.
std::optional<OnboardingStep> onboardingStepMovedBy(OnboardingStep step, int offset);

// What the user does for a living, as far as they tell.
enum class OnboardingUserRole {
    Creator,
    DataAnalytics,
    Design,
    Engineering,
    FinanceLegal,
    Founder,
    HRRecruiting,
    Leadership,
    Marketing,
    Operations,
    ProductManager,
    Sales,
    Other // the only one with words of its own
};

template <>
inline constexpr auto namesOf<OnboardingUserRole> =
    std::to_array<Name<OnboardingUserRole>>({{OnboardingUserRole::Creator, "creator"},
        {OnboardingUserRole::DataAnalytics, "data_analytics"},
        {OnboardingUserRole::Design, "design"}, {OnboardingUserRole::Engineering, "engineering"},
        {OnboardingUserRole::FinanceLegal, "finance_legal"},
        {OnboardingUserRole::Founder, "founder"},
        {OnboardingUserRole::HRRecruiting, "hr_recruiting"},
        {OnboardingUserRole::Leadership, "leadership"},
        {OnboardingUserRole::Marketing, "marketing"},
        {OnboardingUserRole::Operations, "operations"},
        {OnboardingUserRole::ProductManager, "product_manager"},
        {OnboardingUserRole::Sales, "sales"}, {OnboardingUserRole::Other, "other"}});

// What follows the end of onboarding.
enum class OnboardingCompletionHandoff { None, QuickSession, FirstProject, BrowseTemplates };
