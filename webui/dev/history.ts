import type {
    HistoryState,
    Message,
    Project,
    ProjectSession,
    SavedSession,
    ScreenQuestion,
    Thread,
} from "../src/history/state";
import type { Payload } from "../src/native";
import type { PlanItem } from "../src/parts/Plan";

// The address gives theme and language.
type Made = Omit<HistoryState, "version" | "appearanceMode" | "locale">;

const plan: PlanItem[] = (
    [
        ["done", "Buy the domain", null],
        ["done", "Write the first page", "Name, one sentence, three projects."],
        ["active", "Point the build at dist/web", "Change OUTPUT_DIR, then run the export again."],
        ["pending", "Add the contact form", null],
        ["blocked", "Connect the domain", "Waiting for the registrar’s mail."],
        ["skipped", "Choose a second font", null],
    ] as const
).map(([status, titleText, detailText]) => ({
    id: titleText,
    titleText,
    detailText,
    status,
    kind: "step",
}));

const challenge = (
    [
        ["active", "milestone", "Week 1: Find the smallest product"],
        ["done", "checkpoint", "One person with one problem"],
        ["done", "step", "Write down whose day it changes"],
        ["active", "checkpoint", "A first screen"],
        ["pending", "step", "Draw it on paper"],
        ["pending", "step", "Show it to somebody"],
        ["pending", "milestone", "Week 2: Build it"],
    ] as const
).map(
    ([status, kind, titleText]): PlanItem => ({
        id: titleText,
        titleText,
        detailText: null,
        status,
        kind,
    }),
);

const message = (roleText: string, kindText: string, text: string): Message => ({
    id: text,
    roleText,
    kindText,
    text,
    metadataText: "24 Dec 2026, 09:41",
    copyableText: text,
});

const projectSession = (
    number: number,
    metadataText: string,
    messages: Message[],
): ProjectSession => ({
    id: `S${number}`,
    titleText: `Session ${number}`,
    metadataText,
    isCurrent: number === 2,
    messages,
    isUnloaded: !messages.length,
    sortKey: number,
});

const project = (titleText: string, updated: string): Project => ({
    id: titleText,
    titleText,
    summaryText: null,
    metadataText: `Updated ${updated}`,
    isCurrent: false,
    planProgressText: "No plan yet",
    planItems: [],
    sessions: [],
    sortKey: 0,
});

const question = (
    questionText: string,
    answerText: string,
    metadataText: string,
): ScreenQuestion => ({
    id: questionText,
    questionText,
    answerText,
    detailText: "",
    metadataText,
    didUpdateWorkingContext: false,
    didUpdatePlan: false,
    hasDetailBeyondAnswer: false,
    copyableText: `${questionText}\n${answerText}`,
});

const thread = (titleText: string, metadataText: string, entries: ScreenQuestion[]): Thread => ({
    id: titleText,
    titleText,
    metadataText,
    latestQuestionText: entries[0]?.questionText ?? "",
    latestAnswerText: entries[0]?.answerText ?? "",
    questionCount: entries.length,
    isCurrent: false,
    entries,
    sortKey: 0,
});

const transcriptEntries = [
    { id: 1, speaker: "You", text: "Why does the export stop after the second page?" },
    {
        id: 2,
        speaker: "Quillfern",
        text: "It looks in the wrong folder. The two lines to change are on the card.",
    },
    { id: 3, speaker: "You", text: "And if I want to keep both folders?" },
    { id: 4, speaker: "Quillfern", text: "Then set the path for the export only." },
];

const session = (titleText: string, metadataText: string): SavedSession => ({
    id: titleText,
    titleText,
    metadataText,
    summary: null,
    transcriptEntries,
    transcriptText: transcriptEntries.map(({ speaker, text }) => `${speaker}: ${text}`).join("\n"),
    sortKey: 0,
});

const photos = question(
    "Which of these two invoices is still open?",
    "The second one, 2026-118. It was due on 12 December and has no payment date.",
    "23 Dec 2026, 11:02 - High confidence - careful-read-2",
);

const projects: Made = {
    selectedTab: "projects",
    visit: 0,
    projects: {
        statusText: "4 projects - 9 sessions",
        canClear: false,
        entries: [
            {
                ...project("Portfolio site", "24 Dec 2026, 09:41"),
                summaryText: "A small site with three projects and a way to write to you.",
                isCurrent: true,
                planProgressText: "2 of 6 done",
                planItems: plan,
                sessions: [
                    projectSession(2, "Updated 24 Dec 2026, 09:41 - 3 messages", [
                        message(
                            "You",
                            "Screen question",
                            "Why does the export stop after the second page?",
                        ),
                        message(
                            "Quillfern",
                            "Screen answer",
                            "It looks for the pages in public, but the last build wrote them to dist/web.",
                        ),
                        message(
                            "System",
                            "Plan update",
                            `Checked off: Write the first page\n\n${plan.map(({ titleText }) => `- ${titleText}`).join("\n")}`,
                        ),
                    ]),
                    projectSession(1, "Updated 22 Dec 2026, 19:20 - 14 messages", []),
                ],
            },
            project("Weekly product video", "21 Dec 2026, 17:05"),
            project(
                "Prepare the system design interview with Priya and the platform team",
                "18 Dec 2026, 08:12",
            ),
            project("Move the photo archive", "2 Dec 2026, 20:30"),
        ],
    },
    screenQuestions: {
        statusText: "3 tasks - 9 questions",
        canClear: false,
        threads: [
            {
                ...thread(photos.questionText, "3 questions - Updated 23 Dec 2026, 11:02", [
                    {
                        ...photos,
                        hasDetailBeyondAnswer: true,
                        detailText:
                            "The first line shows 2026-112, paid on 3 December. The second shows 2026-118 with an empty payment column and the remark “reminder sent”.",
                    },
                    {
                        ...question(
                            "Who sent it?",
                            "Nordlicht Studio. The address is at the top right.",
                            "23 Dec 2026, 10:58 - Medium confidence - careful-read-2",
                        ),
                        didUpdatePlan: true,
                    },
                    question(
                        "Is the sum right?",
                        "Yes. 3 × 240 plus 19 % gives 856.80.",
                        "23 Dec 2026, 10:55 - High confidence - careful-read-2",
                    ),
                ]),
                isCurrent: true,
            },
            thread("Why is this table so wide?", "1 question - Updated 20 Dec 2026, 15:48", []),
            thread("What does this error mean?", "5 questions - Updated 11 Dec 2026, 09:15", []),
        ],
    },
    sessions: {
        statusText: "3 saved sessions on this computer",
        canClear: true,
        entries: [
            {
                ...session("The export works again", "24 Dec 2026, 09:02 - 39m 12s"),
                summary: {
                    titleText: "The export works again",
                    summaryText:
                        "You found that the export looked in the wrong folder, changed the path and published the first three pages.",
                    completedItems: [
                        "Changed the output folder to dist/web",
                        "Published three pages",
                    ],
                    decisions: ["Keep the preview on public"],
                    blockers: ["The domain is not confirmed yet"],
                    nextSteps: ["Add the contact form", "Connect the domain"],
                    memoryItems: [],
                    copyableText: "The export works again",
                },
            },
            session("A shape for the weekly video", "21 Dec 2026, 16:30 - 35m 4s"),
            session("Working session", "18 Dec 2026, 08:01 - 48s"),
        ],
    },
};

const longAddress = `https://example.org/${"a-folder-with-a-long-name/".repeat(8)}page`;
const models: Made = {
    ...projects,
    projects: {
        ...projects.projects,
        entries: [
            {
                ...project("Rename the pictures", "24 Dec 2026, 09:41"),
                planItems: [
                    { ...plan[2]!, titleText: `Open ${longAddress}`, detailText: longAddress },
                    { ...plan[3]!, id: longAddress, titleText: longAddress },
                ],
            },
        ],
    },
};

const challenges: Made = {
    ...projects,
    projects: {
        ...projects.projects,
        entries: [{ ...project("Launch", "24 Dec 2026, 09:41"), planItems: challenge }],
    },
};

const empty: Made = {
    selectedTab: "projects",
    visit: 0,
    projects: { statusText: "No projects yet", entries: [], canClear: false },
    screenQuestions: { statusText: "No saved tasks yet", threads: [], canClear: false },
    sessions: { statusText: "No saved sessions yet", entries: [], canClear: false },
};

const manySessions = () =>
    Array.from({ length: 10_000 }, (_, index): SavedSession => ({
        ...session(`Session ${index + 1} of many`, "24 Dec 2026, 09:02 - 39m 12s"),
        id: String(index),
        transcriptEntries: Array.from({ length: 40 }, (_, id) => ({
            ...transcriptEntries[id % 4]!,
            id,
        })),
    }));

export const states: Record<string, Made> = {
    projects,
    tasks: { ...projects, selectedTab: "taskHistory" },
    sessions: { ...projects, selectedTab: "sessionHistory" },
    models,
    challenges,
    empty,
    emptyTasks: { ...empty, selectedTab: "taskHistory" },
    emptySessions: { ...empty, selectedTab: "sessionHistory" },
    get many(): Made {
        return {
            ...projects,
            selectedTab: "sessionHistory",
            sessions: {
                statusText: "10000 saved sessions on this computer",
                entries: manySessions(),
                canClear: false,
            },
        };
    },
};

export const answer = (_type: string, _payload: Payload): Payload => ({});
