#include "LaunchSurface.h"

std::optional<OnboardingStep> stepOfMissingPermission(const CompanionPermissionStatus& permissions)
{
    if (!permissions.hasScreenRecording || !permissions.hasScreenContent)
        return OnboardingStep::ScreenAccess;
    if (!permissions.hasMicrophone || !permissions.hasAccessibility)
        return OnboardingStep::Microphone;
    return std::nullopt;
}

std::optional<OnboardingStep> launchSurfaceDecision(
    bool isSignedIn, const CompanionPermissionStatus& permissions, bool hasCompletedOnboarding)
{
    if (!isSignedIn) return OnboardingStep::SignIn;
    if (const auto step = stepOfMissingPermission(permissions)) return step;
    if (!hasCompletedOnboarding) return OnboardingStep::FirstSession;
    return std::nullopt;
}

std::optional<OnboardingStep> launchSurfaceDecision(const PanelServices& services)
{
    return launchSurfaceDecision(services.account.isGoogleSignedIn(),
        services.companion.permissions().permissionStatus(),
        services.companion.state().hasCompletedOnboarding());
}
