import type { Payload } from "../src/native";
import type { OnboardingState, Step } from "../src/onboarding/state";
import { everythingAllowed, lena, nobody } from "./people";

// The address gives theme and language.
type Made = Omit<OnboardingState, "version" | "appearanceMode" | "locale">;

const orderedSteps: Step[] = [
    "signIn",
    "promise",
    "role",
    "screenAccess",
    "microphone",
    "firstSession",
];

const at = (step: Step): Made => ({
    step,
    orderedSteps,
    stepNumber: orderedSteps.indexOf(step) + 1,
    stepCount: orderedSteps.length,
    canMoveBack: step !== "signIn",
    canMoveForward: step !== "firstSession",
    canClose: true,
    isStartingFirstProject: false,
    userRole: { selectedRoleId: null, otherDetail: "" },
    firstProject: {
        canStart: true,
        selectedSessionID: null,
        startingSessionID: null,
        errorMessage: null,
    },
    permissions: everythingAllowed,
    talkKeys: ["option", "shift"],
    beta: lena,
    starterSessions: [
        {
            id: "profile-website",
            title: "Create a website from your profile",
            summary: "Turn what you have written about yourself into a polished homepage.",
            iconName: "person.crop.rectangle.stack",
            suggestedPhrase: "Build my personal website.",
            kind: "template",
            slug: "profile-website",
        },
        {
            id: "tools",
            title: "Set up your coding tools",
            summary: "Install them and check in the terminal that each one works.",
            iconName: "terminal",
            suggestedPhrase: "Help me set up my tools.",
            kind: "template",
            slug: "tools",
        },
        {
            id: "freeform",
            title: "Start from my own goal",
            summary: "Begin with what is on your screen, or say what you want.",
            iconName: "sparkles",
            suggestedPhrase: "I want to choose my own project.",
            kind: "freeform",
            slug: null,
        },
    ],
});

const first = at("firstSession");
const screen = at("screenAccess");

export const states: Record<string, Made> = {
    signIn: { ...at("signIn"), beta: nobody, canMoveForward: false },
    signingIn: { ...at("signIn"), beta: { ...nobody, isValidating: true } },
    signInFailed: {
        ...at("signIn"),
        beta: { ...nobody, errorMessage: "The sign-in was not finished. Try again." },
    },
    signedIn: at("signIn"),
    promise: at("promise"),
    role: {
        ...at("role"),
        userRole: { selectedRoleId: "other", otherDetail: "Museum education" },
    },
    noRole: at("role"),
    screen: {
        ...screen,
        canMoveForward: false,
        permissions: {
            ...screen.permissions,
            screenContent: false,
            allGranted: false,
            showsScreenRecordingRelaunchPrompt: true,
        },
    },
    microphone: at("microphone"),
    firstSession: first,
    starting: {
        ...first,
        isStartingFirstProject: true,
        firstProject: { ...first.firstProject, canStart: false, startingSessionID: "tools" },
    },
    notStarted: {
        ...first,
        firstProject: {
            ...first.firstProject,
            errorMessage: "Quillfern could not load this guided project. Try again.",
        },
    },
};

export const answer = (_type: string, _payload: Payload): Payload => ({});
