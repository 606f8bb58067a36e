import type { ComponentChildren } from "preact";
import { text } from "../texts";

export type StepStatus = "pending" | "active" | "done" | "blocked" | "skipped" | "failed";

// One item of a project's plan, as the panels' states carry it.
export interface PlanItem {
    id: string;
    titleText: string;
    detailText: string | null;
    status: "pending" | "active" | "done" | "blocked" | "skipped";
    kind: "milestone" | "checkpoint" | "step";
}

interface PlanStep {
    status: StepStatus;
    title: string;
    detail?: ComponentChildren;
    kind?: PlanItem["kind"];
}

interface PlanProps {
    label: string;
    steps: PlanStep[];
    onSelect?: (index: number) => void;
}

// The standing stem, with words.
export function Plan({ label, steps, onSelect }: PlanProps) {
    return (
        <ol class="plan" aria-label={label}>
            {steps.map(({ status, title, detail, kind }, index) => (
                <li
                    key={index}
                    data-status={status}
                    data-kind={kind}
                    aria-current={status === "active" ? "step" : undefined}
                >
                    <i class="leaf" />
                    <span class="only-heard">{text(`step.${status}`)}</span>
                    {onSelect ? (
                        <button type="button" class="label" onClick={() => onSelect(index)}>
                            {title}
                        </button>
                    ) : (
                        <span class="label">{title}</span>
                    )}
                    {detail && <p class="small">{detail}</p>}
                </li>
            ))}
        </ol>
    );
}

// The same stem lying down, for up to eight steps.
export function Steps({ label, statuses }: { label: string; statuses: StepStatus[] }) {
    return (
        <ol class="steps" role="img" aria-label={label}>
            {statuses.map((status, index) => (
                <li key={index} data-status={status}>
                    <i class="leaf" />
                </li>
            ))}
        </ol>
    );
}

interface SpanProps {
    label: string;
    // From 0 to 100.
    value: number;
    isResting?: boolean;
}

// Progress through days or a countdown.
export function Span({ label, value, isResting }: SpanProps) {
    return (
        <div
            class={isResting ? "span resting" : "span"}
            style={{ "--value": `${value}%` }}
            role="progressbar"
            aria-valuenow={value}
            aria-label={label}
        >
            <i />
        </div>
    );
}
