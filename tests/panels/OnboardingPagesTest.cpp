#include "panels/OnboardingPageState.h"
#include "panels/OnboardingPlacement.h"

#include <gtest/gtest.h>

using Step = OnboardingStep;

TEST(OnboardingPageState, TellsThePageWhereTheUserIs)
{
    const CompanionPermissionStatus all{true, true, true, true};
    const CompanionPermissionStatus noContent{.hasScreenRecording = true, .hasMicrophone = true};
    const CompanionPermissionStatus onlyScreen{
        .hasScreenRecording = true, .hasScreenContent = true};
    struct {
        OnboardingPageState state;
        int number;
        bool canMoveBack;
        bool canMoveForward;
    } const cases[] = {
        {{}, 1, false, false},
        {{.isSignedIn = true}, 1, false, true},
        {{.isSignedIn = true, .isSigningIn = true}, 1, false, false},
        {{.step = Step::Promise}, 2, true, true},
        {{.step = Step::Role}, 3, true, false},
        {{.step = Step::Role, .role = OnboardingUserRole::Sales}, 3, true, true},
        {{.step = Step::ScreenAccess, .permissions = noContent}, 4, true, false},
        {{.step = Step::ScreenAccess, .permissions = onlyScreen}, 4, true, true},
        {{.step = Step::Microphone, .permissions = onlyScreen}, 5, true, false},
        {{.step = Step::Microphone, .permissions = all}, 5, true, true},
        {{.step = Step::FirstSession, .permissions = all}, 6, true, false},
        {{.step = Step::Home, .permissions = noContent}, 6, true, false},
        {{.step = Step::Home, .permissions = all}, 6, true, true},
    };
    for (const auto& [state, number, canMoveBack, canMoveForward] : cases) {
        const Json json = toJson(state);
        EXPECT_EQ(json["stepNumber"], number) << json;
        EXPECT_EQ(json["stepCount"], 6);
        EXPECT_EQ(json["canMoveBack"], canMoveBack) << json;
        EXPECT_EQ(json["canMoveForward"], canMoveForward) << json;
    }
}

TEST(OnboardingPageState, HasEverythingThePageReads)
{
    Json json = toJson(OnboardingPageState{.step = Step::ScreenAccess,
        .role = OnboardingUserRole::Other,
        .otherRole = "Gardener",
        .isSignedIn = true,
        .signInError = "Refused",
        .email = " ada@example.org\n",
        .permissions = {.hasMicrophone = true},
        .isRequestingScreenContent = true,
        .hasRequestedScreenRecording = true,
        .talkKeys = {"control", "command"},
        .firstProject = {.selectedID = "freeform", .errorMessage = "No"},
        .canStartFirstProject = true});
    const Json starterSessions = json["starterSessions"];
    json.erase("starterSessions");
    EXPECT_EQ(json, parseJson(R"({
        "step": "screenAccess",
        "orderedSteps": ["signIn", "promise", "role", "screenAccess", "microphone", "firstSession"],
        "stepNumber": 4, "stepCount": 6,
        "canMoveBack": true, "canMoveForward": false, "canClose": true,
        "isStartingFirstProject": false,
        "userRole": {"selectedRoleId": "other", "otherDetail": "Gardener"},
        "firstProject": {"canStart": true, "selectedSessionID": "freeform",
            "startingSessionID": null, "errorMessage": "No"},
        "permissions": {"microphone": true, "screenRecording": false, "screenContent": false,
            "accessibility": false, "isRequestingScreenContent": true, "allGranted": false,
            "microphoneButtonTitle": "Open", "showsScreenRecordingRelaunchPrompt": true},
        "talkKeys": ["control", "command"],
        "beta": {"isGoogleSignedIn": true, "isValidating": false, "errorMessage": "Refused",
            "email": "ada@example.org"}})"));

    ASSERT_EQ(starterSessions.size(), 3);
    EXPECT_EQ(starterSessions[1]["slug"], "claude-code-mac-setup");
    EXPECT_EQ(starterSessions[1]["kind"], "template");
    EXPECT_EQ(starterSessions[2], parseJson(R"({"id": "freeform",
        "title": "Start from my own goal",
        "summary": "Start with whatever is on your screen or a goal you describe out loud.",
        "iconName": "sparkles", "suggestedPhrase": "I want to choose my own project.",
        "kind": "freeform", "slug": null})"));
}

TEST(OnboardingPlacement, FitsThePanelToItsPage)
{
    const QRect screen(0, 30, 1280, 700);
    EXPECT_EQ(onboardingPanelSize(Step::SignIn, 200, screen), QSize(380, 232));
    EXPECT_EQ(onboardingPanelSize(Step::Promise, 200, screen), QSize(380, 330));
    EXPECT_EQ(onboardingPanelSize(Step::Role, 413, screen), QSize(380, 413));
    EXPECT_EQ(onboardingPanelSize(Step::FirstSession, 900, screen), QSize(560, 700));

    using enum OnboardingAnchor;
    const QRect panel(450, 200, 380, 330);
    const QRect aside = onboardingPanelAside(screen, panel, {380, 330});
    EXPECT_EQ(aside, QRect(876, 200, 380, 330));
    EXPECT_EQ(
        resizedOnboardingPanel(screen, aside, {560, 430}, RightEdge), QRect(696, 100, 560, 430));
    EXPECT_EQ(resizedOnboardingPanel(screen, panel, {560, 430}, Center), QRect(360, 100, 560, 430));
    EXPECT_EQ(resizedOnboardingPanel(screen, {-50, 600, 380, 330}, {380, 430}, Center),
        QRect(0, 300, 380, 430));
    // Narrower than the panel with its margins
    EXPECT_EQ(onboardingPanelAside({0, 0, 400, 700}, panel, {380, 330}).x(), 20);
    EXPECT_EQ(onboardingPanelAside({0, 0, 300, 700}, panel, {380, 330}).x(), 0);
}
