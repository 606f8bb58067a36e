#pragma once

#include "OnboardingStep.h"
#include "PanelServices.h"

// Where the user is asked for what is missing. None when nothing is.
std::optional<OnboardingStep> stepOfMissingPermission(const CompanionPermissionStatus& permissions);

// Where onboarding has to go on before somebody can work with the program. None when they can.
std::optional<OnboardingStep> launchSurfaceDecision(
    bool isSignedIn, const CompanionPermissionStatus& permissions, bool hasCompletedOnboarding);
// The same for whoever uses the program now.
std::optional<OnboardingStep> launchSurfaceDecision(const PanelServices& services);
