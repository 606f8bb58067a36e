#include "LaunchSurface.h"

std::optional<OnboardingStep> launchSurfaceDecision(
    bool isSignedIn, const CompanionPermissionStatus& permissions, bool hasCompletedOnboarding)
{
    if (!isSignedIn) return OnboardingStep::SignIn;
    if (!permissions.hasScreenRecording || !permissions.hasScreenContent)
        return OnboardingStep::ScreenAccess;
    if (!permissions.hasMicrophone || !permissions.hasAccessibility)
        return OnboardingStep::Microphone;
    if (!hasCompletedOnboarding) return OnboardingStep::FirstSession;
    return std::nullopt;
}
