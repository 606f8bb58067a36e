import type {
    BarPlan,
    BarState,
    Content,
    DeepThinking,
    LiveStatus,
    TextPrompt,
    TranscriptEntry,
} from "../src/bar/state";
import type { Payload } from "../src/native";

// The address gives theme and language.
type Made = Omit<BarState, "version" | "appearanceMode" | "locale">;

const silent = {
    isListening: false,
    isThinking: false,
    isSearching: false,
    isSpeaking: false,
    titleText: "Start Live Session",
};
const listening = { ...silent, isListening: true, titleText: "Listening..." };
const thinking = { ...silent, isThinking: true, titleText: "Thinking..." };
const speaking = { ...silent, isSpeaking: true, titleText: "Speaking..." };

const noContent: Content = {
    text: "",
    minimizedText: null,
    titleText: null,
    bodyText: null,
    answerDetailText: null,
    copyableTitleText: null,
    copyableText: null,
    linkURL: null,
    linkTitleText: null,
    richCardSource: null,
    isDragging: false,
    isMinimizedTextCollapsed: false,
    canExpandMinimizedContent: false,
    canReturnToPlan: false,
    pointerLabel: null,
    hasDockedPointer: false,
};

const noPlan: BarPlan = {
    title: null,
    activeTaskID: null,
    currentTaskIndex: 0,
    isExpanded: false,
    canGoPrevious: false,
    canGoNext: false,
    tasks: [],
    tasksAbove: 0,
    taskCount: 0,
};

const disconnected: LiveStatus = {
    status: "disconnected",
    displayText: "Disconnected",
    isEnabled: true,
    isMicrophoneMuted: true,
    isLivePaused: false,
    connectedTitleText: "Live session active",
    usesGuidedSessionStartTitle: false,
    canStart: true,
    isConnectionLost: false,
    isSignInLost: false,
};

const screenPrompt: TextPrompt = {
    isEnabled: true,
    isLiveConnected: false,
    isLivePaused: false,
    mode: "geminiLive",
    composerHeight: 32,
    textColumnWidth: 236,
    isScreenAnalysisAvailable: true,
    isScreenAnalysisLoading: false,
    showsMinimizedPrompt: false,
    canToggleMinimizedPrompt: true,
    returnedQuestion: null,
    userID: "ada",
};

const ready: Made = {
    mode: "minimized",
    selectedSurface: "now",
    pointerLabel: null,
    activity: silent,
    overlay: null,
    layout: { width: 300, height: 48 },
    content: noContent,
    steps: {
        currentText: "",
        index: 0,
        count: 0,
        all: [],
        canGoPrevious: false,
        canGoNext: false,
    },
    plan: noPlan,
    quickActions: [],
    pendingQuickActionLabelText: null,
    listening: {
        isVisible: false,
        isEnabled: false,
        isListening: false,
        isMicrophoneMuted: true,
        isLivePaused: false,
        mode: "handsFree",
        shortcutDisplayText: "Alt + Shift",
    },
    liveStatus: disconnected,
    liveStartContext: {
        defaultKind: "quick",
        titleText: "Start Session",
        helpText: "Choose how to begin.",
        isChooserPresented: false,
        options: [
            {
                kind: "quick",
                labelText: "Start New Session",
                helpText: "Start a fresh Live session.",
                isDefault: true,
                isEnabled: true,
            },
            {
                kind: "project",
                labelText: "Continue Project",
                helpText: "Open projects and saved progress.",
                isDefault: false,
                isEnabled: true,
            },
            {
                kind: "guidedProject",
                labelText: "Templates...",
                helpText: "Browse guided project templates.",
                isDefault: false,
                isEnabled: true,
            },
        ],
    },
    opensUpwards: false,
    projectRoute: {
        isVisible: false,
        titleText: "Open Projects",
        helpText: "Open project history",
        systemImageName: "list.bullet.rectangle",
    },
    transcript: {
        isPresented: false,
        isAvailable: false,
        isHidden: false,
        isExpanded: false,
        canExpand: false,
        reservedHeight: 0,
        messageListHeight: 36,
        entries: [],
        sessionEntries: [],
    },
    recentExchange: { userEntry: null, assistantEntry: null, entries: [], belowCard: [] },
    screenQuestion: {
        preview: null,
        talkBelow: [],
        transcript: {
            isAvailable: false,
            isPresented: false,
            isHidden: true,
            messageListHeight: 178,
            messages: [],
        },
    },
    deepThinking: null,
    textPrompt: screenPrompt,
    session: {
        idleWarningRemainingSeconds: null,
        summaryState: "idle",
        summaryErrorMessage: null,
        summary: null,
        canDiscardWithoutSummary: false,
    },
    closeAffordance: { helpText: "Close", systemImageName: "xmark", isDestructive: false },
};

const live: Made = {
    ...ready,
    mode: "richCard",
    activity: listening,
    liveStatus: {
        ...disconnected,
        status: "connected",
        displayText: "Connected",
        isMicrophoneMuted: false,
    },
    listening: {
        ...ready.listening,
        isVisible: true,
        isEnabled: true,
        isListening: true,
        isMicrophoneMuted: false,
    },
    textPrompt: {
        ...screenPrompt,
        isLiveConnected: true,
        textColumnWidth: 450,
        showsMinimizedPrompt: true,
        canToggleMinimizedPrompt: false,
    },
    closeAffordance: {
        helpText: "End Live Session",
        systemImageName: "stop.fill",
        isDestructive: true,
    },
};

const exportCard: Content = {
    ...noContent,
    titleText: "Point the build at the right folder",
    bodyText:
        "The export stops because it looks for the pages in public, but the last build wrote them to dist/web. Change the path once and both scripts will find them.",
    copyableText: "export OUTPUT_DIR=dist/web\nnpm run export",
    linkURL: "https://example.org/export",
    linkTitleText: "How the export finds its files",
    richCardSource: "actionCard",
    canExpandMinimizedContent: true,
};

const task = (
    index: number,
    labelText: string,
    status: BarPlan["tasks"][number]["status"],
    detailText: string | null = null,
) => ({ id: `task-${index}`, labelText, detailText, status, index, isActive: status === "active" });

const sitePlan: BarPlan = {
    ...noPlan,
    title: "Portfolio site",
    activeTaskID: "task-2",
    currentTaskIndex: 2,
    canGoPrevious: true,
    canGoNext: true,
    tasks: [
        task(0, "Buy the domain", "done"),
        task(1, "Write the first page", "done"),
        task(2, "Point the build at dist/web", "active", "Change OUTPUT_DIR, then run the export again."),
        task(3, "Add the contact form", "pending"),
        task(4, "Connect the domain", "blocked"),
        task(5, "Choose a second font", "skipped"),
    ],
    taskCount: 6,
};

const said = (id: number, speaker: TranscriptEntry["speaker"], text: string): TranscriptEntry => ({
    id,
    speaker,
    speakerDisplayName: speaker === "user" ? "You" : "Quillfern",
    text,
});
const talk = [
    said(1, "user", "Why does the export stop after the second page?"),
    said(
        2,
        "gemini",
        "It looks in the wrong folder. I have put the two lines to change on the Now card.",
    ),
    said(3, "user", "And if I want to keep both folders?"),
    said(4, "gemini", "Then set the path for the export only. The preview can stay on public."),
];

const progress = (
    kind: DeepThinking["kind"],
    titleText: string,
    detailText: string,
    labels: string[],
): DeepThinking => ({
    kind,
    phase: "readingSources",
    titleText,
    detailText,
    sourceCount: null,
    steps: labels.map((labelText, index) => ({
        id: String(index),
        labelText,
        status: index < 2 ? "done" : index === 2 ? "active" : "pending",
    })),
});

const invoices = {
    questionText: "Which of these two invoices is still open?",
    answerText:
        "The second one, 2026-118. It was due on 12 December and has no payment date; the first was paid on the 3rd.",
    isLoading: false,
    detailText: null,
};
const answered: Made = {
    ...ready,
    mode: "richCard",
    selectedSurface: "transcript",
    layout: { width: 520, height: 184 },
    content: { ...noContent, richCardSource: "screenAnalysis", canReturnToPlan: true },
    plan: sitePlan,
    screenQuestion: {
        preview: invoices,
        talkBelow: [],
        transcript: {
            isAvailable: true,
            isPresented: false,
            isHidden: true,
            messageListHeight: 178,
            messages: [
                {
                    id: "1-question",
                    speaker: "user",
                    text: "Who sent these invoices?",
                    isLoading: false,
                },
                {
                    id: "1-answer",
                    speaker: "assistant",
                    text: "Both came from the printing house, one in November and one in December.",
                    isLoading: false,
                },
                {
                    id: "preview-question",
                    speaker: "user",
                    text: invoices.questionText,
                    isLoading: false,
                },
                {
                    id: "preview-answer",
                    speaker: "assistant",
                    text: invoices.answerText,
                    isLoading: false,
                },
            ],
        },
    },
};

export const states: Record<string, Made> = {
    ready,
    waysToStart: {
        ...ready,
        layout: { width: 360, height: 218 },
        liveStartContext: { ...ready.liveStartContext, isChooserPresented: true },
    },
    project: {
        ...ready,
        projectRoute: {
            isVisible: true,
            titleText: "Open Current Project",
            helpText: "Open current project\nPortfolio site",
            systemImageName: "list.bullet.rectangle",
        },
    },
    question: {
        ...ready,
        layout: { width: 360, height: 48 },
        textPrompt: { ...screenPrompt, mode: "screenAnalysis", showsMinimizedPrompt: true },
    },
    listening: {
        ...live,
        mode: "minimized",
        layout: { width: 360, height: 90 },
        content: {
            ...exportCard,
            minimizedText: "Point the build at dist/web and run it again",
        },
    },
    connecting: {
        ...ready,
        layout: { width: 300, height: 48 },
        liveStatus: { ...disconnected, status: "connecting", displayText: "Connecting" },
        textPrompt: { ...screenPrompt, canToggleMinimizedPrompt: false },
    },
    notice: {
        ...ready,
        layout: { width: 360, height: 52 },
        liveStatus: { ...disconnected, isConnectionLost: true },
        content: { ...noContent, minimizedText: "The connection was lost. Your plan is saved." },
        textPrompt: {
            ...screenPrompt,
            isEnabled: false,
            isScreenAnalysisAvailable: false,
            canToggleMinimizedPrompt: false,
        },
    },
    signInLost: {
        ...ready,
        layout: { width: 360, height: 52 },
        liveStatus: { ...disconnected, isSignInLost: true },
        content: {
            ...noContent,
            minimizedText: "Your sign-in has ended. Sign in again, so that your sessions are saved.",
        },
    },
    folded: {
        ...ready,
        layout: { width: 48, height: 48 },
        content: { ...noContent, isMinimizedTextCollapsed: true },
    },
    card: {
        ...live,
        layout: { width: 520, height: 296 },
        content: exportCard,
        quickActions: [
            { id: "explainWhy", labelText: "Explain why" },
            { id: "giveOptions", labelText: "Give options" },
            { id: "next", labelText: "Next" },
        ],
    },
    cardZh: {
        ...live,
        layout: { width: 520, height: 280 },
        content: {
            ...exportCard,
            titleText: "把輸出路徑改成正確的資料夾",
            bodyText:
                "匯出停下來，是因為它在 public 找頁面，但上次建置把檔案寫到了 dist/web。改一次路徑，兩個指令就都找得到。",
            linkTitleText: "匯出如何尋找檔案",
        },
        quickActions: [
            { id: "explainWhy", labelText: "說明原因" },
            { id: "giveOptions", labelText: "提供選項" },
            { id: "next", labelText: "下一步" },
        ],
    },
    chipPressed: {
        ...live,
        activity: thinking,
        layout: { width: 520, height: 296 },
        content: exportCard,
        pendingQuickActionLabelText: "Explain why",
    },
    exchange: {
        ...live,
        activity: speaking,
        layout: { width: 520, height: 170 },
        recentExchange: {
            userEntry: talk[2]!,
            assistantEntry: talk[3]!,
            entries: talk.slice(2),
            belowCard: talk.slice(2),
        },
    },
    answeredBelowCard: {
        ...live,
        layout: { width: 520, height: 256 },
        content: {
            ...noContent,
            titleText: "Point the build at the right folder",
            bodyText: "Change OUTPUT_DIR, then run the export again.",
            richCardSource: "actionCard",
        },
        recentExchange: { ...ready.recentExchange, belowCard: talk.slice(2) },
        quickActions: [{ id: "next", labelText: "Next" }],
    },
    thoughtOut: {
        ...live,
        layout: { width: 520, height: 264 },
        content: {
            ...noContent,
            titleText: "Which host suits a small site?",
            bodyText: "The smaller plan is enough, and you can change it every month.",
            answerDetailText:
                "Both plans have the same speed. The larger one only adds mailboxes.\n\nSources:\n- example.org: https://vertexaisearch.cloud.google.com/grounding-api-redirect/" +
                "AUZIYQH-x_7".repeat(20),
            richCardSource: "actionCard",
        },
        quickActions: [{ id: "next", labelText: "Next" }],
    },
    code: {
        ...live,
        layout: { width: 520, height: 280 },
        content: {
            ...noContent,
            titleText: "How do I rename all pictures?",
            bodyText: "Run this in their folder:",
            answerDetailText:
                "from pathlib import Path\n\nfor number, picture in enumerate(Path().glob('*.jpg')):\n    if picture.is_file():\n        picture.rename(f'{number}.jpg')",
            richCardSource: "actionCard",
        },
    },
    nothing: { ...ready, mode: "richCard", layout: { width: 520, height: 100 } },
    plan: {
        ...live,
        selectedSurface: "plan",
        activity: thinking,
        layout: { width: 520, height: 208 },
        plan: sitePlan,
        quickActions: [
            { id: "explain", labelText: "Explain" },
            { id: "bestPractice", labelText: "Best practice" },
            { id: "next", labelText: "Next" },
        ],
    },
    allSteps: {
        ...live,
        selectedSurface: "plan",
        activity: thinking,
        layout: { width: 520, height: 425 },
        plan: { ...sitePlan, isExpanded: true },
        quickActions: [
            { id: "explain", labelText: "Explain" },
            { id: "bestPractice", labelText: "Best practice" },
            { id: "next", labelText: "Next" },
        ],
    },
    transcript: {
        ...live,
        selectedSurface: "transcript",
        activity: speaking,
        layout: { width: 520, height: 302 },
        transcript: {
            ...ready.transcript,
            isPresented: true,
            isAvailable: true,
            isExpanded: true,
            canExpand: true,
            entries: talk,
        },
    },
    deepThinking: {
        ...live,
        activity: thinking,
        layout: { width: 520, height: 172 },
        content: {
            ...noContent,
            titleText: "Compare the two hosting plans",
            bodyText:
                "You can keep working. The answer appears here and is read out when it is ready.",
            richCardSource: "actionCard",
        },
        deepThinking: progress("reasoning", "Deep Thinking", "Reading 7 sources.", [
            "Understanding request",
            "Searching web",
            "Reading sources",
            "Reasoning through answer",
            "Checking answer",
            "Handing back to Live",
        ]),
    },
    screenQuestion: {
        ...answered,
        layout: { width: 520, height: 148 },
        screenQuestion: {
            ...ready.screenQuestion,
            preview: { ...invoices, answerText: "", isLoading: true },
        },
        deepThinking: progress(
            "screenAnalysis",
            "Reading screen",
            "Checking the read for precise details.",
            [
                "Capturing frame",
                "Reading screen",
                "Checking details",
                "Updating context",
                "Handing back to Live",
            ],
        ),
    },
    screenAnswer: answered,
    talkBelowAnswer: {
        ...live,
        selectedSurface: "transcript",
        layout: { width: 520, height: 398 },
        screenQuestion: { ...answered.screenQuestion, talkBelow: talk },
    },
    earlierQuestions: {
        ...answered,
        layout: { width: 520, height: 258 },
        screenQuestion: {
            ...answered.screenQuestion,
            transcript: {
                ...answered.screenQuestion.transcript,
                isPresented: true,
                isHidden: false,
            },
        },
    },
    endQuestion: {
        ...live,
        overlay: "sessionEndConfirm",
        layout: { width: 520, height: 140 },
        session: { ...ready.session, canDiscardWithoutSummary: true },
    },
    idleWarning: {
        ...live,
        overlay: "idleWarning",
        layout: { width: 336, height: 134 },
        session: { ...ready.session, idleWarningRemainingSeconds: 24 },
    },
    summaryProgress: {
        ...ready,
        mode: "richCard",
        overlay: "summaryProgress",
        layout: { width: 348, height: 84 },
        session: { ...ready.session, summaryState: "summarizing" },
    },
    summaryFailure: {
        ...ready,
        mode: "richCard",
        overlay: "summaryFailure",
        layout: { width: 520, height: 120 },
        session: {
            ...ready.session,
            summaryState: "failed",
            summaryErrorMessage: "The service did not answer. Your plan is unchanged.",
        },
    },
    summary: {
        ...ready,
        mode: "richCard",
        overlay: "summary",
        layout: { width: 520, height: 368 },
        session: {
            ...ready.session,
            summaryState: "available",
            summary: {
                titleText: "The export works again",
                summaryText:
                    "You found that the export looked in the wrong folder, changed the path and published the first three pages.",
                completedItems: [
                    "Changed the output folder to dist/web",
                    "Published the start page and two projects",
                ],
                decisions: ["Keep the preview on public"],
                blockers: ["The domain is not confirmed yet"],
                nextSteps: [
                    "Add the contact form",
                    "Connect the domain when the mail arrives",
                ],
                copyableText: "The export works again",
            },
        },
    },
    lost: {
        ...ready,
        mode: "richCard",
        overlay: "summary",
        layout: { width: 520, height: 212 },
        liveStatus: { ...disconnected, isConnectionLost: true },
        session: {
            ...ready.session,
            summaryState: "available",
            summary: {
                titleText: "Everything is saved",
                summaryText:
                    "The conversation and your plan are kept in the project. You can go on where you stopped.",
                completedItems: [],
                decisions: [],
                blockers: [],
                nextSteps: ["Continue: Add the contact form"],
                copyableText: "Everything is saved",
            },
        },
    },
    textBar: {
        ...live,
        mode: "textBar",
        activity: speaking,
        layout: { width: 520, height: 110 },
        content: {
            ...noContent,
            text: "Open the Network tab, then reload the page. The red line is the request that fails.",
        },
    },
    steps: {
        ...live,
        mode: "steps",
        layout: { width: 520, height: 100 },
        steps: {
            currentText: "Choose “Use this folder” and keep the name as it is.",
            index: 1,
            count: 4,
            all: ["Open the settings", "Choose “Use this folder”", "Save", "Run it again"],
            canGoPrevious: true,
            canGoNext: true,
        },
    },
};

export function answer(type: string, _payload: Payload): Payload | undefined {
    return type === "sendPrompt" ? { accepted: true } : {};
}
