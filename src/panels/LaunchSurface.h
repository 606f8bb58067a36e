#pragma once

#include "OnboardingStep.h"
#include "companion/CompanionPermissions.h"

// Where onboarding has to go on before somebody can work with the program. None when they can.
std::optional<OnboardingStep> launchSurfaceDecision(
    bool isSignedIn, const CompanionPermissionStatus& permissions, bool hasCompletedOnboarding);
