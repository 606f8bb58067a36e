import type { CompanionState } from "../src/companion/state";
import type { Payload } from "../src/native";
import type { PlanItem } from "../src/parts/Plan";
import { everythingAllowed, lena, nobody } from "./people";

// The address gives theme and language.
type Made = Omit<CompanionState, "version" | "appearanceMode" | "locale">;

const item = (id: string, titleText: string, status: PlanItem["status"]): PlanItem => ({
    id,
    titleText,
    detailText: null,
    status,
    kind: "step",
});

const apps = (...names: string[]) =>
    names.map((displayName) => ({
        bundleIdentifier: displayName.toLowerCase().replaceAll(" ", "-"),
        displayName,
    }));

const home: Made = {
    page: "home",
    statusText: "Ready",
    statusKind: "ready",
    beta: lena,
    permissions: everythingAllowed,
    session: {
        isActive: false,
        status: "disconnected",
        statusText: "Off",
        isListeningActive: false,
        isLivePaused: false,
        hasMicrophone: true,
        isAdaptiveBarVisible: false,
        listeningMode: "handsFree",
        provider: "gemini",
        providerTitle: "Gemini Live",
        responseLanguage: "automatic",
        responseLanguageTitle: "Auto",
        sessionContextText: "",
        sessionContextLoadStatusText: "",
        activeImportedSessionTemplateName: null,
        activeImportedSessionTemplateSummary: null,
        activeSessionContextSourceLabel: null,
        idleAutoEndWarningRemainingSeconds: null,
        canDiscardWithoutSummary: false,
        transcriptEntries: [],
        latestErrorMessage: null,
    },
    settings: {
        accountEmail: "lena.hart@example.org",
        dockIconVisible: true,
        appearanceMode: "vitesseLightSoft",
        isDeveloperAccount: false,
        isDeveloperModeEnabled: false,
        showsDeveloperFacingItems: false,
        appVersionText: "1.4.0 (212)",
        canSelectProvider: false,
        liveProviders: [
            { value: "gemini", label: "Gemini Live" },
            { value: "openai_realtime", label: "GPT Realtime" },
        ],
        canSelectLanguage: true,
        selectedGeminiLiveVoiceName: "Charon",
        geminiLiveVoiceNames: ["Charon", "Gacrux"],
        screenCaptureMode: "hideSelectedApplications",
        selectedApplications: [],
        availableApplications: apps("Files", "Firefox", "Terminal"),
        shortcut: {
            listeningLabel: "Pause/resume Live",
            labels: ["option", "shift"],
            canChange: true,
            isRecording: false,
            statusText: null,
            hasError: false,
        },
        workflowMemory: {
            statusText: "No remembered workflow progress yet",
            entries: [],
            canClear: false,
            canCopyLoadedContext: false,
        },
    },
    challenges: {
        activeTitle: "Launch vibe-coded SaaS",
        activeDetailText: "Day 5 / 30 - Week 1 - Foundation",
        count: 2,
    },
    currentProject: {
        id: "P1",
        titleText: "Portfolio site",
        sourceLabel: "Guided project",
        summaryText: "A small site with three projects and a way to write to you.",
        planProgressText: "2 of 6 done",
        activePlanItemTitle: "Point the build at dist/web",
        hasResumableActivity: true,
        planItems: [
            item("1", "Buy the domain", "done"),
            item("2", "Write the first page", "done"),
            item("3", "Point the build at dist/web", "active"),
            item("4", "Add the contact form", "pending"),
            item("5", "Connect the domain", "pending"),
            item("6", "Choose a second font", "pending"),
        ],
    },
    sessionInstructionImport: {
        state: "idle",
        titleText: null,
        detailText: null,
        templateName: null,
        templateSummary: null,
    },
};

const live: Made = {
    ...home,
    statusText: "Live Session",
    statusKind: "live",
    session: {
        ...home.session,
        isActive: true,
        status: "connected",
        statusText: "Working",
        isListeningActive: true,
        idleAutoEndWarningRemainingSeconds: 24,
        canDiscardWithoutSummary: true,
        transcriptEntries: [
            { id: 1, speaker: "You", text: "Why does the export stop after the second page?" },
            {
                id: 2,
                speaker: "Quillfern",
                text: "It looks in the wrong folder. The two lines to change are on the card.",
            },
        ],
    },
};

const settings: Made = {
    ...home,
    page: "settings",
    session: { ...home.session, sessionContextText: "Explain each step before I take it." },
    settings: {
        ...home.settings,
        isDeveloperAccount: true,
        isDeveloperModeEnabled: true,
        showsDeveloperFacingItems: true,
        canSelectProvider: true,
        selectedApplications: apps("Passwords", "Mail"),
        workflowMemory: {
            statusText: "3 workflow milestones remembered on this computer",
            entries: [
                {
                    id: "local-setup",
                    titleText: "Local setup",
                    completedMilestones: ["The tools are installed", "The first test passes"],
                    nextStepText: "Open the project in the editor",
                },
            ],
            canClear: true,
            canCopyLoadedContext: true,
        },
    },
};

const signedOut: Made = {
    ...home,
    beta: nobody,
    settings: { ...home.settings, accountEmail: "Local development" },
    challenges: { activeTitle: null, activeDetailText: null, count: 0 },
    currentProject: null,
};

export const states: Record<string, Made> = {
    home,
    homeZh: {
        ...home,
        statusText: "準備好了",
        challenges: {
            activeTitle: "三十天推出自己的產品",
            activeDetailText: "第 5／30 天",
            count: 1,
        },
        currentProject: {
            ...home.currentProject!,
            sourceLabel: "引導專案",
            titleText: "作品集網站",
            activePlanItemTitle: "把建置輸出指到 dist/web，再執行一次匯出",
        },
    },
    live,
    access: {
        ...home,
        statusText: "Needs Access",
        statusKind: "needsAccess",
        permissions: {
            ...home.permissions,
            microphone: false,
            screenRecording: false,
            screenContent: false,
            allGranted: false,
            microphoneButtonTitle: "Grant",
        },
    },
    failed: {
        ...home,
        statusText: "Session Error",
        statusKind: "error",
        session: {
            ...home.session,
            status: "failed",
            statusText: "Error",
            latestErrorMessage: "The connection to the voice service was lost. Your plan is saved.",
        },
    },
    import: {
        ...home,
        sessionInstructionImport: {
            state: "ready",
            titleText: "Start guided project",
            detailText: null,
            templateName: "Set up your terminal",
            templateSummary: "Install the tools you need and check that each one works.",
        },
    },
    importing: {
        ...home,
        sessionInstructionImport: {
            ...home.sessionInstructionImport,
            state: "loading",
            titleText: "Loading project...",
        },
    },
    importFailed: {
        ...home,
        sessionInstructionImport: {
            ...home.sessionInstructionImport,
            state: "failed",
            titleText: "Project unavailable",
            detailText: "Quillfern could not load this guided project. Try again.",
        },
    },
    settings,
    settingsRecording: {
        ...settings,
        settings: {
            ...settings.settings,
            shortcut: {
                ...settings.settings.shortcut,
                labels: ["control", "command"],
                isRecording: true,
                statusText: "Release Ctrl + Super to save.",
            },
        },
    },
    settingsOfNewcomer: { ...home, page: "settings" },
    newcomer: {
        ...home,
        statusText: "Shortcuts Off",
        permissions: { ...home.permissions, accessibility: false },
        challenges: { activeTitle: null, activeDetailText: null, count: 0 },
        currentProject: null,
    },
    connecting: {
        ...live,
        statusText: "Starting Session",
        session: {
            ...live.session,
            status: "connecting",
            statusText: "Connecting",
            idleAutoEndWarningRemainingSeconds: null,
            canDiscardWithoutSummary: false,
            transcriptEntries: [],
        },
    },
    paused: {
        ...live,
        session: {
            ...live.session,
            isListeningActive: false,
            isLivePaused: true,
            isAdaptiveBarVisible: true,
            idleAutoEndWarningRemainingSeconds: null,
            canDiscardWithoutSummary: false,
        },
    },
    holdToTalk: {
        ...live,
        session: { ...live.session, listeningMode: "pushToTalk" },
    },
    signedOut,
    signingIn: { ...signedOut, beta: { ...signedOut.beta, isValidating: true } },
    signInFailed: {
        ...signedOut,
        beta: { ...signedOut.beta, errorMessage: "The sign-in was not finished. Try again." },
    },
};

const pages: Record<string, Made["page"]> = {
    "companion/openSettingsPage": "settings",
    "companion/back": "home",
};

export function answer(type: string, _payload: Payload): Payload {
    const page = pages[type];
    const isDark = document.documentElement.dataset.theme === "dark";
    const appearanceMode = isDark ? "vitesseDarkSoft" : "vitesseLightSoft";
    if (page)
        window.__quillfern?.receive({ type: "companion/state", payload: { page, appearanceMode } });
    return {};
}
