// What the states of several panels have in common.

export interface Account {
    isGoogleSignedIn: boolean;
    isValidating: boolean;
    errorMessage: string | null;
    email: string;
}

export interface Permissions {
    microphone: boolean;
    screenRecording: boolean;
    screenContent: boolean;
    accessibility: boolean;
    isRequestingScreenContent: boolean;
    allGranted: boolean;
    microphoneButtonTitle: string;
    showsScreenRecordingRelaunchPrompt: boolean;
}

export interface SessionSummary {
    titleText: string;
    summaryText: string;
    completedItems: string[];
    decisions: string[];
    blockers: string[];
    nextSteps: string[];
    copyableText: string;
}
