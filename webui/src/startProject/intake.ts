import { useState } from "preact/hooks";
import { post } from "../native";
import { text } from "../texts";

export interface Turn {
    role: "user" | "assistant";
    text: string;
}

export interface ResolvedProject {
    title: string;
    summary: string;
    requirements: string[];
}

type Slots = Record<string, string | null>;

type IntakeReply =
    | {
          kind: "collect";
          updatedSlots: Slots;
          assistantMessage: string;
          suggestedChips: { title: string; text: string }[];
          ready: boolean;
          resolvedProject: ResolvedProject | null;
      }
    | { kind: "error"; message: string };

// The conversation that finds out what somebody wants to make. The page alone remembers it.
export interface Intake {
    turns: Turn[];
    slots: Slots;
    chips: { title: string; text: string }[];
    project: ResolvedProject | null;
    isReady: boolean;
    isWaiting: boolean;
    failure: string | null;
}

const atFirst: Intake = {
    turns: [],
    slots: {},
    chips: [],
    project: null,
    isReady: false,
    isWaiting: false,
    failure: null,
};

export function withReply(intake: Intake, reply: IntakeReply): Intake {
    if (reply.kind === "error") return { ...intake, isWaiting: false, failure: reply.message };
    const { assistantMessage } = reply;
    return {
        turns: assistantMessage
            ? [...intake.turns, { role: "assistant", text: assistantMessage }]
            : intake.turns,
        slots: { ...intake.slots, ...reply.updatedSlots },
        chips: reply.suggestedChips,
        project: reply.resolvedProject ?? intake.project,
        isReady: reply.ready,
        isWaiting: false,
        failure: null,
    };
}

export function useIntake(stretchOptIn: boolean) {
    const [intake, setIntake] = useState(atFirst);

    const send = async (turns: Turn[]) => {
        setIntake({ ...intake, turns, chips: [], isWaiting: true, failure: null });
        const opening: Turn = { role: "assistant", text: text("project.opening") };
        const reply = await post<IntakeReply>("intakeTurn", {
            turns: [opening, ...turns],
            slots: intake.slots,
            stretchOptIn,
        }).catch(({ message }: Error): IntakeReply => ({ kind: "error", message }));
        setIntake((now) => withReply(now, reply));
    };
    return {
        intake,
        say: (words: string) => send([...intake.turns, { role: "user", text: words.trim() }]),
        sayAgain: () => send(intake.turns),
    };
}
