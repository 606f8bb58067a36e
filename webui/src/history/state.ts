import type { PageState } from "../pageState";
import type { PlanItem } from "../parts/Plan";
import type { SessionSummary } from "../parts/states";

export type Tab = "projects" | "taskHistory" | "sessionHistory";

// What the history panel's page gets as "history/state".
export interface HistoryState extends PageState {
    selectedTab: Tab;
    visit: number; // another one after other work
    projects: { statusText: string; entries: Project[]; canClear: boolean };
    screenQuestions: { statusText: string; threads: Thread[]; canClear: boolean };
    sessions: { statusText: string; entries: SavedSession[]; canClear: boolean };
}

export interface Project {
    id: string;
    titleText: string;
    summaryText: string | null;
    metadataText: string;
    isCurrent: boolean;
    planProgressText: string;
    planItems: PlanItem[];
    sessions: ProjectSession[];
    sortKey: number;
}

export interface ProjectSession {
    id: string;
    titleText: string;
    metadataText: string;
    isCurrent: boolean;
    messages: Message[];
    isUnloaded: boolean;
    sortKey: number;
}

export interface Message {
    id: string;
    roleText: string;
    kindText: string;
    text: string;
    metadataText: string;
    copyableText: string;
}

export interface Thread {
    id: string;
    titleText: string;
    metadataText: string;
    latestQuestionText: string;
    latestAnswerText: string;
    questionCount: number;
    isCurrent: boolean;
    entries: ScreenQuestion[];
    sortKey: number;
}

export interface ScreenQuestion {
    id: string;
    questionText: string;
    answerText: string;
    detailText: string;
    metadataText: string;
    didUpdateWorkingContext: boolean;
    didUpdatePlan: boolean;
    hasDetailBeyondAnswer: boolean;
    copyableText: string;
}

export interface SavedSession {
    id: string;
    titleText: string;
    metadataText: string;
    summary: (SessionSummary & { memoryItems: string[] }) | null;
    transcriptEntries: { id: number; speaker: string; text: string }[];
    transcriptText: string;
    sortKey: number;
}
