import type { BarMenuState } from "../src/bar/state";
import { states as bar } from "./adaptiveBar";

type Made = Omit<BarMenuState, "version" | "appearanceMode" | "locale">;

const { activity, liveStatus, listening } = bar.card!;

const card: Made = {
    selectedSurface: "now",
    layout: { width: 520, height: 66 },
    activity,
    liveStatus,
    listening,
    statusText: "Listening",
    tabs: [
        { id: "now", labelText: "Now", hasContent: true, hasUnreadUpdate: false },
        { id: "plan", labelText: "Plan", hasContent: true, hasUnreadUpdate: true },
        { id: "transcript", labelText: "Transcript", hasContent: true, hasUnreadUpdate: false },
    ],
};

export const states: Record<string, Made> = {
    card,
    cardZh: {
        ...card,
        statusText: "聆聽中",
        tabs: [
            { id: "now", labelText: "現在", hasContent: true, hasUnreadUpdate: false },
            { id: "plan", labelText: "計畫", hasContent: true, hasUnreadUpdate: false },
            { id: "transcript", labelText: "逐字稿", hasContent: true, hasUnreadUpdate: false },
        ],
    },
    question: {
        ...card,
        selectedSurface: "transcript",
        activity: bar.ready!.activity,
        liveStatus: bar.ready!.liveStatus,
        listening: bar.ready!.listening,
        statusText: "Disconnected",
    },
};

export { answer } from "./adaptiveBar";
