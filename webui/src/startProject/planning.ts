import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { onMessage, post } from "../native";
import type { Intake } from "./intake";

export interface Question {
    id: string;
    question: string;
}

export interface AppliedPlan {
    appliedKind: "plan" | "guided_project" | "challenge";
    title: string;
    stepCount: number;
    verification: {
        verifiedAt: string;
        sourceCount: number;
        sources: { title: string; url: string }[];
    } | null;
}

type PlanReply =
    | { kind: "clarify"; questions: Question[] }
    | ({ kind: "applied" } & AppliedPlan)
    | { kind: "error"; message: string };

export const phases = [
    "extracting",
    "searching",
    "reading_sources",
    "drafting",
    "verifying",
    "routing",
] as const;
export type Phase = (typeof phases)[number] | "done" | "error";

export interface ClarificationAnswer {
    question: string;
    answer: string;
}

// The newest first, for the planner gets only the first few.
export function withAnswers(
    earlier: ClarificationAnswer[],
    asked: Question[],
    given: ClarificationAnswer[],
): ClarificationAnswer[] {
    const isAskedAgain = (question: string) => asked.some((each) => each.question === question);
    return [...given, ...earlier.filter(({ question }) => !isAskedAgain(question))];
}

// What the conversation was about, as the planner wants to know it. What stands unsent in the field
// is in no summary yet, so it comes before what may be cut off.
export function planRequest({ project, turns, slots }: Intake, unsent = "") {
    const said = turns.filter(({ role }) => role === "user").map((turn) => turn.text);
    return {
        goal: project?.title || said[0] || "",
        background: [project?.summary, unsent.trim(), ...said].filter(Boolean).join("\n"),
        constraints: project?.requirements.join("\n") ?? "",
        resultKind: slots.result_kind === "challenge" ? "challenge" : "guided_project",
    };
}

export type Stage = { kind: "talk" } | { kind: "progress"; phase: Phase } | PlanReply;

export function usePlanning() {
    const [stage, setStage] = useState<Stage>({ kind: "talk" });
    const latest = useRef(0);

    useLayoutEffect(
        () =>
            onMessage<{ phase: Phase }>("plan/progress", ({ phase }) =>
                setStage((now) => (now.kind === "progress" ? { ...now, phase } : now)),
            ),
        [],
    );

    // A request that is replaced by the next one is never answered.
    const generate = async (request: Record<string, unknown>) => {
        const number = ++latest.current;
        setStage({ kind: "progress", phase: "extracting" });
        const reply = await post<PlanReply>("generatePlan", request).catch(
            ({ message }: Error): PlanReply => ({ kind: "error", message }),
        );
        if (number === latest.current) setStage(reply);
    };
    // Leads to `form`, unless the plan has just been put in place.
    const cancel = async (form: Stage) => {
        await post("cancelPlan");
        setStage((now) => (now.kind === "progress" ? form : now));
    };
    return { stage, setStage, generate, cancel };
}
