import type { Payload } from "../src/native";

// The page keeps its own state, so it is led there by its controls.
export const states = { talk: {}, questions: {}, progress: {}, result: {}, failure: {} };

const wanted = new URLSearchParams(location.search).get("state");

const result: Payload = {
    kind: "applied",
    appliedKind: "guided_project",
    title: "A print shop for friends",
    stepCount: 12,
    verification: {
        verifiedAt: "2026-12-24T10:00:00Z",
        sourceCount: 3,
        sources: [
            { title: "Selling prints: sizes, paper and prices", url: "https://example.org/a" },
            {
                title: "How to resize a whole series at once without losing the colour profile",
                url: "https://example.org/b",
            },
            { title: "Order forms that arrive as mail", url: "https://example.org/c" },
        ],
    },
};

const plans: Record<string, Payload> = {
    questions: {
        kind: "clarify",
        questions: [
            { id: "program", question: "Which program do you edit your photos in?" },
            { id: "date", question: "When should the first friend be able to order?" },
        ],
    },
    failure: { kind: "error", message: "I couldn’t finish the plan after that clarification." },
};

export function answer(type: string, _payload: Payload): Payload | Promise<Payload> {
    if (type === "intakeTurn")
        return {
            kind: "collect",
            updatedSlots: { goal: "photos" },
            assistantMessage:
                "Lovely. How many photos, and do you want to take payments on the site?",
            suggestedChips: [
                { title: "About fifty", text: "About fifty." },
                {
                    title: "No payments at first, but perhaps from the second series on, when I know who buys",
                    text: "I don’t need payments at first.",
                },
                { title: "I’m not sure yet", text: "I’m not sure yet." },
            ],
            ready: true,
            resolvedProject: {
                title: "A print shop for friends",
                summary: "A small site from which friends order prints.",
                requirements: ["One page for each series", "Orders arrive by mail"],
            },
        };
    if (type !== "generatePlan") return {};
    if (wanted !== "progress") return plans[wanted ?? ""] ?? result;
    for (const phase of ["searching", "reading_sources"])
        window.__quillfern?.receive({ type: "plan/progress", payload: { phase } });
    return new Promise(() => {});
}

const nextTurn = () => new Promise((resolve) => setTimeout(resolve, 60));

export async function play(state: string) {
    await nextTurn();
    const field = document.querySelector("textarea")!;
    field.value = "A small site for my photos, so that friends can order prints.";
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
    await nextTurn();
    field.form!.requestSubmit();
    await nextTurn();
    if (state && state !== "talk") document.querySelector<HTMLElement>(".so-far .main")!.click();
}
