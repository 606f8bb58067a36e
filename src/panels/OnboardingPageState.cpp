#include "OnboardingPageState.h"

#include "base/Localized.h"

using Step = OnboardingStep;

bool canMoveForward(const OnboardingPageState& state)
{
    const CompanionPermissionStatus& permissions = state.permissions;
    switch (state.step) {
    case Step::SignIn:
        return state.isSignedIn && !state.isSigningIn;
    case Step::Promise:
        return true;
    case Step::Role:
        return state.role.has_value();
    case Step::ScreenAccess:
        return permissions.hasScreenRecording && permissions.hasScreenContent;
    case Step::Microphone:
        return permissions.hasMicrophone && permissions.hasAccessibility;
    case Step::Home:
        return !stepOfMissingPermission(permissions);
    case Step::FirstSession:
        break;
    }
    return false;
}

static Json toJson(const OnboardingStarterSession& session)
{
    return {{"id", toJson(session.id)}, {"title", toJson(session.title)},
        {"summary", toJson(session.summary)}, {"iconName", toJson(session.iconName)},
        {"suggestedPhrase", toJson(session.suggestedPhrase)},
        {"kind", session.slug ? "template" : "freeform"}, {"slug", toJson(session.slug)}};
}

Json toJson(const OnboardingPageState& state)
{
    const std::vector<Step>& steps = orderedOnboardingSteps();
    const Step page = state.step == Step::Home ? Step::FirstSession : state.step;
    const auto index = std::ranges::find(steps, page) - steps.begin();
    const CompanionPermissionStatus& permissions = state.permissions;
    Json starterSessions = Json::array();
    for (const auto& session : onboardingStarterSessions())
        starterSessions.push_back(toJson(session));

    return {{"step", toJson(state.step)}, {"orderedSteps", toJson(steps)},
        {"stepNumber", index + 1}, {"stepCount", steps.size()}, {"canMoveBack", index > 0},
        {"canMoveForward", canMoveForward(state)}, {"canClose", true},
        {"isStartingFirstProject", state.firstProject.isStarting()},
        {"userRole",
            {{"selectedRoleId", toJson(state.role)}, {"otherDetail", toJson(state.otherRole)}}},
        {"firstProject",
            {{"canStart", state.canStartFirstProject},
                {"selectedSessionID", toJson(state.firstProject.selectedID)},
                {"startingSessionID", toJson(state.firstProject.startingID)},
                {"errorMessage", toJson(state.firstProject.errorMessage)}}},
        {"permissions",
            {{"microphone", permissions.hasMicrophone},
                {"screenRecording", permissions.hasScreenRecording},
                {"screenContent", permissions.hasScreenContent},
                {"accessibility", permissions.hasAccessibility},
                {"isRequestingScreenContent", state.isRequestingScreenContent},
                {"allGranted", !stepOfMissingPermission(permissions)},
                // This desktop never asks, so there is nothing left to decide.
                {"microphoneButtonTitle", toJson(localized("Open"))},
                {"showsScreenRecordingRelaunchPrompt",
                    state.hasRequestedScreenRecording && !permissions.hasScreenRecording}}},
        {"talkKeys", toJson(state.talkKeys)},
        {"beta",
            {{"isGoogleSignedIn", state.isSignedIn}, {"isValidating", state.isSigningIn},
                {"errorMessage", toJson(state.signInError)},
                {"email", toJson(state.email.trimmed())}}},
        {"starterSessions", starterSessions}};
}
