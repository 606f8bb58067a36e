#pragma once

#include "FirstProjectStart.h"

// What the onboarding page shows.
struct OnboardingPageState {
    OnboardingStep step = OnboardingStep::SignIn;
    std::optional<OnboardingUserRole> role;
    QString otherRole; // in the user's words

    bool isSignedIn = false;
    bool isSigningIn = false;
    std::optional<QString> signInError;
    QString email;

    CompanionPermissionStatus permissions;
    bool isRequestingScreenContent = false;
    bool hasRequestedScreenRecording = false;
    QStringList talkKeys;

    FirstProject firstProject;
    bool canStartFirstProject = false;
};

// Whether the user has done what the step asks for.
bool canMoveForward(const OnboardingPageState& state);
Json toJson(const OnboardingPageState& state);
