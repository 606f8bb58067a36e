import type { Account, Permissions } from "../src/parts/states";

export const lena: Account = {
    isGoogleSignedIn: true,
    isValidating: false,
    errorMessage: null,
    email: "lena.hart@example.org",
};

export const nobody: Account = { ...lena, isGoogleSignedIn: false, email: "" };

export const everythingAllowed: Permissions = {
    microphone: true,
    screenRecording: true,
    screenContent: true,
    accessibility: true,
    isRequestingScreenContent: false,
    allGranted: true,
    microphoneButtonTitle: "Open",
    showsScreenRecordingRelaunchPrompt: false,
};
