import type { PageState } from "../pageState";
import type { PlanItem } from "../parts/Plan";
import type { Account, Permissions } from "../parts/states";

// What the companion panel's page gets as "companion/state".
export interface CompanionState extends PageState {
    page: "home" | "settings";
    statusText: string;
    statusKind: "ready" | "needsAccess" | "live" | "error";
    beta: Account;
    permissions: Permissions;
    session: Session;
    settings: Settings;
    challenges: { activeTitle: string | null; activeDetailText: string | null; count: number };
    currentProject: CurrentProject | null;
    sessionInstructionImport: TemplateImport;
}

export type ResponseLanguage = "automatic" | "english" | "traditionalChineseTaiwan";

export interface Session {
    isActive: boolean;
    status: "disconnected" | "connecting" | "connected" | "stopping" | "failed";
    statusText: string;
    isListeningActive: boolean;
    isLivePaused: boolean;
    hasMicrophone: boolean;
    isAdaptiveBarVisible: boolean;
    listeningMode: "handsFree" | "pushToTalk";
    provider: string; // one of the settings' liveProviders
    providerTitle: string;
    responseLanguage: ResponseLanguage;
    responseLanguageTitle: string;
    sessionContextText: string;
    sessionContextLoadStatusText: string;
    activeImportedSessionTemplateName: string | null;
    activeImportedSessionTemplateSummary: string | null;
    activeSessionContextSourceLabel: string | null;
    idleAutoEndWarningRemainingSeconds: number | null;
    canDiscardWithoutSummary: boolean;
    transcriptEntries: { id: number; speaker: string; text: string }[];
    latestErrorMessage: string | null;
}

export interface Application {
    bundleIdentifier: string;
    displayName: string;
}

export interface Shortcut {
    listeningLabel: string;
    labels: string[];
    canChange: boolean;
    isRecording: boolean;
    statusText: string | null;
    hasError: boolean;
}

export interface WorkflowMemory {
    statusText: string;
    entries: {
        id: string;
        titleText: string;
        completedMilestones: string[];
        nextStepText: string | null;
    }[];
    canClear: boolean;
    canCopyLoadedContext: boolean;
}

export interface Settings {
    accountEmail: string;
    dockIconVisible: boolean;
    appearanceMode: PageState["appearanceMode"];
    isDeveloperAccount: boolean;
    isDeveloperModeEnabled: boolean;
    showsDeveloperFacingItems: boolean;
    appVersionText: string;
    canSelectProvider: boolean;
    liveProviders: { value: string; label: string }[];
    canSelectLanguage: boolean;
    selectedGeminiLiveVoiceName: string;
    geminiLiveVoiceNames: string[];
    screenCaptureMode: "hideSelectedApplications" | "showOnlySelectedApplications";
    selectedApplications: Application[];
    availableApplications: Application[];
    shortcut: Shortcut;
    workflowMemory: WorkflowMemory;
}

export interface CurrentProject {
    id: string;
    titleText: string;
    sourceLabel: string;
    summaryText: string | null;
    planProgressText: string;
    activePlanItemTitle: string | null;
    hasResumableActivity: boolean;
    planItems: PlanItem[];
}

export interface TemplateImport {
    state: "idle" | "loading" | "ready" | "failed";
    titleText: string | null;
    detailText: string | null;
    templateName: string | null;
    templateSummary: string | null;
}
