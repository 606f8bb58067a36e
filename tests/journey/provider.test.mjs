import assert from "node:assert/strict";
import { test } from "node:test";
import { makeBrowser } from "./Browser.mjs";
import { endSession, goThroughOnboarding } from "./deeds.mjs";
import { Peer } from "./Peer.mjs";
import { choose } from "./Pages.mjs";
import { travel } from "./Quillfern.mjs";

const step = (id, label_text, status) => ({ id, label_text, detail_text: null, status });
const answers = {
    screen_analysis: {
        screen_analysis: { answer_text: "The disk is full.", detail_text: "It needs 2 GB.", confidence: "high" },
        context_patch: null,
        plan_patch: null,
    },
    plan_patch: {
        clarifying_questions: [],
        plan_patch: {
            title_text: "Garden website",
            active_step_id: "photo",
            steps: [step("photo", "Take a photo: the roses", "active"), step("page", "Write the page", "pending")],
        },
        context_patch: null,
    },
    answer_text: { answer_text: "Take the smaller one.", detail_text: "It is enough.", context_patch: null },
    titleText: {
        titleText: "A garden goes online",
        summaryText: "The photo is taken.",
        completedItems: ["Took a photo"],
        decisions: [],
        blockers: [],
        nextSteps: ["Write the page"],
        memoryUpdate: null,
        profileFacts: [],
    },
    search: "News about blogs.",
};

// What the conversation hands on is asked of the provider, and what that answers is shown.
async function goThroughSession(quillfern, desktop, peer, searches) {
    const tabs = await quillfern.page("adaptive-bar-menu");
    const bar = await quillfern.page("adaptive-bar");
    const expectInTranscript = async (words) => {
        await choose(tabs.getByRole("tab", { name: "Transcript" }));
        await bar.getByText(words).first().waitFor();
    };
    await choose(bar.getByRole("button", { name: "Start Session" }));
    await tabs.getByRole("button", { name: "End" }).waitFor();
    await desktop.say("Make a plan for a website.");
    const steps = bar.getByRole("list", { name: "Plan" }).getByRole("listitem");
    await steps.getByText("Take a photo: the roses").waitFor();
    await desktop.say("What does this error say?");
    await expectInTranscript("The disk is full.");
    await choose(tabs.getByRole("tab", { name: "Plan" }));
    await desktop.say("Done.");
    await steps.filter({ hasText: "Done:" }).getByText("Take a photo: the roses").waitFor();
    await desktop.say("Compare two databases.");
    await expectInTranscript("Take the smaller one.");
    if (searches) {
        await desktop.say("Search the web for a garden shop.");
        await expectInTranscript("Blog news");
    }
    await endSession(quillfern, "A garden goes online");
    assert.deepEqual(Object.keys(answers).filter((member) => !peer.asked.has(member)),
        searches ? [] : ["search"]);
}

async function startWithKey(quillfern, desktop, name) {
    const peer = await Peer.open(desktop, answers);
    process.env[`${name}_API_KEY`] = "key";
    process.env[`QUILLFERN_${name}_URL`] = peer.address;
    await quillfern.start();
    return peer;
}

test("With a key for Gemini, all is real from the first session on", (t) =>
    travel(t, async (quillfern, desktop) => {
        const peer = await startWithKey(quillfern, desktop, "GEMINI");
        const browser = await makeBrowser(quillfern.address);
        await goThroughOnboarding(quillfern, browser, "developer@quillfern.example");
        // The bar is still on its way to its place while the first words are said.
        const status = (await quillfern.page("adaptive-bar-menu")).getByRole("status");
        await desktop.silence();
        await status.getByText("Live session active").waitFor();
        await endSession(quillfern, "A garden goes online");
        await goThroughSession(quillfern, desktop, peer, false); // Gemini searches by itself
    }),
);

test("So it is with a key for OpenAI, which also searches the web", (t) =>
    travel(t, async (quillfern, desktop) => {
        const peer = await startWithKey(quillfern, desktop, "OPENAI");
        await goThroughSession(quillfern, desktop, peer, true);
    }),
);
