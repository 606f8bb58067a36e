import type { FrondState } from "../parts/Marks";
import type { Activity, BarState, Content, LiveStatus, TextPrompt, TranscriptEntry } from "./state";

export const isRunning = ({ status }: LiveStatus) =>
    status === "connecting" || status === "connected";

export function frondState(activity: Activity, live: LiveStatus): FrondState {
    if (activity.isListening) return "listening";
    if (activity.isThinking || activity.isSearching) return "thinking";
    if (activity.isSpeaking) return "speaking";
    if (live.status === "connecting") return "thinking";
    if (live.status === "connected") return live.isLivePaused ? "paused" : "live";
    if (live.status === "stopping") return "paused";
    if (live.status === "failed") return "failed";
    return live.canStart ? "ready" : "off";
}

export function hasCard(content: Content): boolean {
    return Boolean(
        content.titleText ||
            content.bodyText ||
            content.answerDetailText ||
            content.copyableText ||
            content.linkURL ||
            content.linkTitleText,
    );
}

export type Shown = "card" | "exchange" | "plan" | "answer" | "transcript" | "nothing";

// What the selected tab draws. The card's texts may belong to something else than the plan.
export function shownOnTab(state: BarState): Shown {
    const { content, recentExchange, screenQuestion } = state;
    switch (state.selectedSurface) {
        case "now":
            if (hasCard(content)) return "card";
            return recentExchange.entries.length ? "exchange" : "nothing";
        case "plan":
            return state.plan.tasks.length ? "plan" : "nothing";
        case "transcript":
            if (screenQuestion.preview) return "answer";
            // Messages from the application come as answers about the screen.
            if (content.richCardSource === "screenAnalysis" && hasCard(content)) return "card";
            return transcriptEntries(state).length ? "transcript" : "nothing";
    }
}

// Differs when the tab draws something else or the user has said more, not when an answer has grown.
export function subjectOnTab(state: BarState): string {
    const { content, recentExchange, screenQuestion } = state;
    const shown = shownOnTab(state);
    const lastSaid = (entries: TranscriptEntry[]) =>
        entries.filter(({ speaker }) => speaker === "user").at(-1)?.id;
    const marks: Partial<Record<Shown, unknown[]>> = {
        card: [content.titleText, content.bodyText, content.copyableText, recentExchange.belowCard[0]?.id],
        answer: [screenQuestion.preview?.questionText, lastSaid(screenQuestion.talkBelow)],
        exchange: [recentExchange.userEntry?.id],
        transcript: [lastSaid(transcriptEntries(state))],
    };
    return JSON.stringify([shown, marks[shown]]);
}

export function transcriptEntries({ liveStatus, transcript }: BarState) {
    return isRunning(liveStatus) ? transcript.entries : transcript.sessionEntries;
}

// The minimized bar's one line is a notice when there is nothing behind it to open.
export function isNotice({ content, liveStatus }: BarState): boolean {
    if (!content.minimizedText || isRunning(liveStatus)) return false;
    return liveStatus.status === "failed" || !content.canExpandMinimizedContent;
}

export function offersWaysToStart({ content, ...state }: BarState): boolean {
    return (
        state.liveStartContext.options.some((option) => option.isEnabled) &&
        !content.minimizedText &&
        !state.textPrompt.showsMinimizedPrompt &&
        !state.screenQuestion.preview
    );
}

// Without a session, every typed question is about the screen.
export const asksAboutScreen = (prompt: TextPrompt) =>
    !prompt.isLiveConnected || prompt.mode === "screenAnalysis";

export function canSend(prompt: TextPrompt): boolean {
    if (!asksAboutScreen(prompt)) return prompt.isEnabled;
    return prompt.isScreenAnalysisAvailable && !prompt.isScreenAnalysisLoading;
}
