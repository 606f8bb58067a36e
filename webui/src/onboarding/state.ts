import type { PageState } from "../pageState";
import type { Account, Permissions } from "../parts/states";

export type Step =
    "signIn" | "promise" | "role" | "screenAccess" | "microphone" | "home" | "firstSession";

// What the onboarding panel's page gets as "onboarding/state".
export interface OnboardingState extends PageState {
    step: Step;
    orderedSteps: Step[];
    stepNumber: number;
    stepCount: number;
    canMoveBack: boolean;
    canMoveForward: boolean;
    canClose: boolean;
    isStartingFirstProject: boolean;
    userRole: { selectedRoleId: string | null; otherDetail: string };
    firstProject: FirstProject;
    permissions: Permissions;
    talkKeys: string[];
    beta: Account;
    starterSessions: StarterSession[];
}

export interface FirstProject {
    canStart: boolean;
    selectedSessionID: string | null;
    startingSessionID: string | null;
    errorMessage: string | null;
}

export interface StarterSession {
    id: string;
    title: string;
    summary: string;
    iconName: string;
    suggestedPhrase: string;
    kind: "template" | "freeform";
    slug: string | null;
}
