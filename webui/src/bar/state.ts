import type { PageState } from "../pageState";
import type { StepStatus } from "../parts/Plan";
import type { SessionSummary } from "../parts/states";

// What the application says about the bar. Heights and widths are in pixels.

export type Surface = "now" | "plan" | "transcript";

export interface Activity {
    isListening: boolean;
    isThinking: boolean;
    isSearching: boolean;
    isSpeaking: boolean;
    titleText: string;
}

export interface Listening {
    isVisible: boolean;
    isEnabled: boolean;
    isListening: boolean;
    isMicrophoneMuted: boolean;
    isLivePaused: boolean;
    mode: "pushToTalk" | "handsFree";
}

export interface LiveStatus {
    status: "disconnected" | "connecting" | "connected" | "stopping" | "failed";
    displayText: string;
    isEnabled: boolean;
    isMicrophoneMuted: boolean;
    isLivePaused: boolean;
    connectedTitleText: string;
    usesGuidedSessionStartTitle: boolean;
    canStart: boolean;
    // The last session ended that way and can go on.
    isConnectionLost: boolean;
    isSignInLost: boolean;
}

export interface Content {
    text: string;
    minimizedText: string | null;
    titleText: string | null;
    bodyText: string | null;
    answerDetailText: string | null;
    copyableTitleText: string | null;
    copyableText: string | null;
    linkURL: string | null;
    linkTitleText: string | null;
    richCardSource: "actionCard" | "planTask" | "screenAnalysis" | "sessionStart" | null;
    isDragging: boolean;
    isMinimizedTextCollapsed: boolean;
    canExpandMinimizedContent: boolean;
    canReturnToPlan: boolean;
    pointerLabel: string | null;
    hasDockedPointer: boolean;
}

export interface PlanTask {
    id: string;
    labelText: string;
    detailText: string | null;
    status: Exclude<StepStatus, "failed">;
    index: number;
    isActive: boolean;
    action?: Record<string, unknown>;
}

export interface BarPlan {
    title: string | null;
    activeTaskID: string | null;
    currentTaskIndex: number;
    isExpanded: boolean;
    canGoPrevious: boolean;
    canGoNext: boolean;
    tasks: PlanTask[];
    // Of a longer plan these are a part.
    tasksAbove: number;
    taskCount: number;
}

export type StartKind = "currentGuidedProject" | "quick" | "project" | "guidedProject" | "challenge";

export interface StartOption {
    kind: StartKind;
    labelText: string;
    helpText: string;
    isDefault: boolean;
    isEnabled: boolean;
}

export interface TranscriptEntry {
    id: number;
    speaker: "user" | "gemini";
    speakerDisplayName: string;
    text: string;
}

export interface ScreenQuestionMessage {
    id: string;
    speaker: "user" | "assistant";
    text: string;
    isLoading: boolean;
}

export interface DeepThinking {
    kind: "planning" | "reasoning" | "screenAnalysis";
    phase:
        | "understanding"
        | "searching"
        | "readingSources"
        | "drafting"
        | "verifying"
        | "updating"
        | "done"
        | "failed";
    titleText: string;
    detailText: string;
    sourceCount: number | null;
    steps: { id: string; labelText: string; status: "pending" | "active" | "done" | "failed" }[];
}

export interface TextPrompt {
    isEnabled: boolean;
    isLiveConnected: boolean;
    isLivePaused: boolean;
    mode: "geminiLive" | "screenAnalysis";
    composerHeight: number;
    textColumnWidth: number;
    isScreenAnalysisAvailable: boolean;
    isScreenAnalysisLoading: boolean;
    showsMinimizedPrompt: boolean;
    canToggleMinimizedPrompt: boolean;
    // It has failed and goes back into its field.
    returnedQuestion: { id: string; text: string } | null;
    userID: string;
}

export interface BarState extends PageState {
    version: number;
    mode: "minimized" | "textBar" | "pointer" | "steps" | "richCard";
    selectedSurface: Surface;
    pointerLabel: string | null;
    activity: Activity;
    overlay:
        | "sessionEndConfirm"
        | "idleWarning"
        | "summary"
        | "summaryProgress"
        | "summaryFailure"
        | null;
    layout: { width: number; height: number };
    content: Content;
    steps: {
        currentText: string;
        index: number;
        count: number;
        all: string[];
        canGoPrevious: boolean;
        canGoNext: boolean;
    };
    plan: BarPlan;
    quickActions: { id: string; labelText: string }[];
    // The chip that was pressed, while its answer is awaited.
    pendingQuickActionLabelText: string | null;
    listening: Listening & { shortcutDisplayText: string };
    liveStatus: LiveStatus;
    liveStartContext: {
        defaultKind: StartKind;
        titleText: string;
        helpText: string;
        isChooserPresented: boolean;
        options: StartOption[];
    };
    // From the small bar's line
    opensUpwards: boolean;
    projectRoute: {
        isVisible: boolean;
        titleText: string;
        helpText: string;
        systemImageName: "list.bullet.rectangle" | "flag.checkered";
    };
    transcript: {
        isPresented: boolean;
        isAvailable: boolean;
        isHidden: boolean;
        isExpanded: boolean;
        canExpand: boolean;
        reservedHeight: number;
        messageListHeight: number;
        entries: TranscriptEntry[];
        sessionEntries: TranscriptEntry[];
    };
    recentExchange: {
        userEntry: TranscriptEntry | null;
        assistantEntry: TranscriptEntry | null;
        entries: TranscriptEntry[];
        // Asked since the card came
        belowCard: TranscriptEntry[];
    };
    screenQuestion: {
        preview: {
            questionText: string;
            answerText: string;
            isLoading: boolean;
            detailText: string | null;
        } | null;
        talkBelow: TranscriptEntry[];
        transcript: {
            isAvailable: boolean;
            isPresented: boolean;
            isHidden: boolean;
            messageListHeight: number;
            messages: ScreenQuestionMessage[];
        };
    };
    deepThinking: DeepThinking | null;
    textPrompt: TextPrompt;
    session: {
        idleWarningRemainingSeconds: number | null;
        summaryState: "idle" | "summarizing" | "available" | "failed";
        summaryErrorMessage: string | null;
        summary: SessionSummary | null;
        canDiscardWithoutSummary: boolean;
    };
    closeAffordance: {
        helpText: string;
        systemImageName: "stop.fill" | "xmark";
        isDestructive: boolean;
    };
}

export interface BarMenuState extends PageState {
    version: number;
    selectedSurface: Surface;
    layout: { width: number; height: number };
    activity: Activity;
    listening: Listening;
    liveStatus: LiveStatus;
    statusText: string;
    tabs: { id: Surface; labelText: string; hasContent: boolean; hasUnreadUpdate: boolean }[];
}
