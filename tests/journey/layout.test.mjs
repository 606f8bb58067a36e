import assert from "node:assert/strict";
import { test } from "node:test";
import { page, show } from "./madeUpPages.mjs";

const send = (type, payload) =>
    page.evaluate((message) => window.__quillfern.receive(message), { type, payload });
const madeUpState = () =>
    page.evaluate(() => webkit.messageHandlers.quillfern.postMessage({ type: "ready", payload: {} }));
const painted = () =>
    page.evaluate(() => new Promise((resolve) => setTimeout(() => requestAnimationFrame(resolve), 100)));
// Writes down what the page asks for from now on. The answers given here, by their types, come first;
// null stands for one that the test gives later.
const listen = (answers = {}) => page.evaluate((answers) => {
    const program = webkit.messageHandlers.quillfern;
    const { postMessage } = program;
    window.asked = [];
    program.postMessage = async (message) => {
        asked.push(message);
        const next = answers[message.type]?.shift();
        if (next === undefined) return postMessage(message);
        return next ?? new Promise((resolve) => (window.answer = resolve));
    };
}, answers);
const asked = (type) => page.evaluate((type) => window.asked.filter((each) => each.type === type), type);
const click = (name, role = "button") => page.getByRole(role, { name, exact: true }).click();

test("Another answer opens at its start", async () => {
    await show("?surface=adaptive-bar&state=card");
    const { content } = await madeUpState();
    const answer = (titleText) => ({ content: { ...content, titleText, bodyText: "More.\n".repeat(60) } });
    await send("adaptiveBar/state", answer("First"));
    await page.getByRole("heading", { name: "First" }).waitFor();
    const topic = page.locator(".topic");
    assert.equal(await topic.evaluate((place) => ((place.scrollTop = 200), place.scrollTop)), 200);
    await send("adaptiveBar/state", answer("Second"));
    await page.getByRole("heading", { name: "Second" }).waitFor();
    assert.equal(await topic.evaluate((place) => place.scrollTop), 0);
});

test("A long answer after a talk opens at its start, too, and stays there", async () => {
    await show("?surface=adaptive-bar&state=answeredBelowCard");
    const { content, recentExchange } = await madeUpState();
    await send("adaptiveBar/state", {
        content: { ...content, titleText: "Long", bodyText: "More.\n".repeat(60) },
        recentExchange: { ...recentExchange, belowCard: [] },
    });
    await page.getByRole("heading", { name: "Long" }).waitFor();
    const layout = { width: 520, height: 356 };
    await send("adaptiveBar/state", { layout }); // the window follows
    await page.setViewportSize({ width: 560, height: 300 });
    await painted();
    assert.equal(await page.locator(".topic").evaluate((place) => place.scrollTop), 0);
    await page.setViewportSize({ width: 1280, height: 720 });
});

test("What somebody says brings the end of the talk into view, but no answer does", async () => {
    const entry = (_, id) => ({
        id, speaker: id % 2 ? "gemini" : "user", speakerDisplayName: "", text: "A word.\n".repeat(9),
    });
    const topic = page.locator(".topic");
    for (const state of ["transcript", "talkBelowAnswer"]) {
        await show(`?surface=adaptive-bar&state=${state}`);
        const { screenQuestion, transcript } = await madeUpState();
        const isEndInView = async (length) => {
            const entries = Array.from({ length }, entry);
            await send("adaptiveBar/state", {
                screenQuestion: { ...screenQuestion, talkBelow: entries },
                transcript: { ...transcript, entries },
            });
            await painted();
            return topic.evaluate((place) => place.scrollTop + place.clientHeight > place.scrollHeight - 2);
        };
        assert.equal(await isEndInView(5), true, state);
        await topic.evaluate((place) => (place.scrollTop = 100));
        await painted(); // the page hears of it with the next frame
        assert.equal(await isEndInView(6), false, state);
        assert.equal(await isEndInView(7), true, state);
    }
});

test("Nothing covers why a start has failed", async () => {
    await show("?surface=adaptive-bar&state=notice");
    const { content, liveStatus } = await madeUpState();
    for (const canExpandMinimizedContent of [false, true]) {
        await send("adaptiveBar/state", {
            liveStatus: { ...liveStatus, status: "failed" },
            content: { ...content, canExpandMinimizedContent },
        });
        const words = page.getByText(content.minimizedText);
        await page.locator(canExpandMinimizedContent ? "button .two-lines" : "p.two-lines").waitFor();
        assert.equal(await words.evaluate((each) => each.closest("[title]")), null);
    }
});

test("Code keeps its indentation", async () => {
    await show("?surface=adaptive-bar&state=code");
    assert.match(await page.locator(".sheet").innerText(), /\n {4}if .*\n {8}picture/);
});

test("A card's link tells whose page it opens", async () => {
    await show("?surface=adaptive-bar&state=card");
    const { content } = await madeUpState();
    const link = page.locator(".link");
    const line = page.locator(".line", { has: link });
    const { height } = await line.boundingBox();
    const label = "Open your bank";
    const long = `${"bank.example.".repeat(5)}evil.example`;
    for (const [linkURL, linkTitleText, host, opened = linkURL] of [
        ["https://bank.example/a", label, "bank.example"],
        ["https://bank.example/a", "bank.example", ""],
        ["https://evil.example/a", "bank.example", "evil.example"],
        ["https://bank.example:a@evil.example/", label, "evil.example"],
        ["https://evil.example\\@bank.example/", label, "evil.example", "https://evil.example/@bank.example/"],
        ["https://bаnk.example/", label, "xn--bnk-6cd.example", "https://xn--bnk-6cd.example/"],
        [`https://${long}/`, "W".repeat(48), `…${long.slice(-30)}`],
        ["https://", label, ""],
    ]) {
        await send("adaptiveBar/state", { content: { ...content, linkURL, linkTitleText } });
        await painted();
        assert.deepEqual((await line.innerText()).split("\n"), [linkTitleText, host].filter(Boolean), linkURL);
        const box = await line.boundingBox();
        const copy = await line.getByRole("button").boundingBox();
        assert.equal(box.height, height, linkURL);
        assert.ok(copy.x + copy.width <= box.x + box.width, linkURL);
        await listen();
        await link.click();
        assert.equal((await asked("openLink"))[0].payload.url, opened);
    }
});

test("What models write makes no page wider", async () => {
    for (const [state, part] of [["history&state=models", ".details"], ["start-project&state=talk", ".chips"]]) {
        await show(`?surface=${state}`);
        const [needed, given] = await page.locator(part).evaluate((each) => [each.scrollWidth, each.clientWidth]);
        assert.ok(needed <= given, `${part}: ${needed} in ${given}`);
    }
});

test("A long answer leaves the small bar's field its room", async () => {
    await show("?surface=adaptive-bar&state=notice");
    const { content, textPrompt } = await madeUpState();
    await send("adaptiveBar/state", {
        layout: { width: 360, height: 94 },
        content: { ...content, minimizedText: "I can read a terminal. ".repeat(9), canExpandMinimizedContent: true },
        textPrompt: { ...textPrompt, isEnabled: true, showsMinimizedPrompt: true },
    });
    await page.getByRole("textbox").waitFor();
    assert.equal((await page.locator(".two-lines").boundingBox()).height, 2 * 20);
    const field = await page.locator(".small-prompt").boundingBox();
    const panel = await page.locator("main").boundingBox();
    assert.ok(field.y + field.height <= panel.y + panel.height);
});

test("Who deletes a project is told which", async () => {
    await show("?surface=history&state=projects");
    const { projects } = await madeUpState();
    const [{ titleText }, other] = projects.entries;
    for (const title of [titleText, "W".repeat(120)]) {
        projects.entries = [{ ...other, titleText: title }];
        await send("history/state", { projects });
        await page.getByRole("heading", { name: title }).waitFor();
        await page.getByRole("button", { name: "Delete project" }).click();
        await page.getByText(`Delete “${title}”?`).waitFor();
        const [needed, given] = await page.locator(".details").evaluate((each) => [each.scrollWidth, each.clientWidth]);
        assert.ok(needed <= given, `${needed} in ${given}`);
        await page.getByRole("button", { name: "Keep" }).click();
    }
});

test("The question before deleting takes no room from what it is about", async () => {
    for (const [state, name, beside] of [
        ["projects", "Delete project", "article h2"],
        ["tasks", "Delete task", "article h2"],
        ["tasks", "Delete question: Who sent it?", "li:nth-child(2) h3"],
        ["sessions", "Delete session", "article h2"],
        ["projects", "Delete all", "footer .button"],
    ]) {
        await show(`?surface=history&state=${state}`);
        const { projects } = await madeUpState();
        await send("history/state", { projects: { ...projects, canClear: true } });
        const widthOf = async (part) => (await page.locator(part).first().boundingBox()).width;
        const before = await widthOf(beside);
        await click(name);
        assert.ok((await widthOf("[role=alertdialog] > span")) > 100, name);
        assert.ok((await widthOf(beside)) >= before, name);
    }
});

test("The history tells a change of the plan in one line, which opens the plan", async () => {
    await show("?surface=history&state=projects");
    const change = page.getByRole("listitem").filter({ hasText: "Plan update" });
    assert.match(await change.innerText(), /Checked off: Write the first page$/);
    await change.getByText("Checked off").click();
    assert.match(await change.innerText(), /Checked off: .*\n+- Buy the domain\n/);
});

test("A plan can be copied from the history", async () => {
    await show("?surface=history&state=projects");
    const placeOf = (step) => page.locator(".plan").getByText(step).boundingBox();
    const [first, last] = [await placeOf("Buy the domain"), await placeOf("Write the first page")];
    await page.mouse.move(first.x - 1, first.y + 5);
    await page.mouse.down();
    await page.mouse.move(last.x + last.width + 5, last.y + 5);
    await page.mouse.up();
    assert.equal(await page.evaluate(() => String(getSelection())), "Buy the domain\nDone: Write the first page");
});

test("Weeks, parts and steps of a challenge look different", async () => {
    await show("?surface=history&state=challenges");
    const fontOf = (title) =>
        page.locator(".plan").getByText(title).evaluate((each) => getComputedStyle(each).font);
    const fonts = await Promise.all(["Week 2", "One person", "Draw it"].map(fontOf));
    assert.equal(new Set(fonts).size, 3, fonts.join());
});

test("The companion panel has no empty paper below a long talk", async () => {
    await show("?surface=companion&state=live");
    const { session } = await madeUpState();
    const said = Array.from({ length: 12 }, (_, id) => ({ id, speaker: "You", text: `Words ${id}` }));
    await send("companion/state", { session: { ...session, transcriptEntries: said } });
    await page.getByText("Words 11").waitFor();
    const bottomOf = (part) => page.locator(part).evaluate((each) => each.getBoundingClientRect().bottom);
    assert.ok((await bottomOf("main")) - (await bottomOf(".body > :last-child")) < 20);
});

test("The companion panel is held by all of its title", async () => {
    await show("?surface=companion&state=home");
    const { noDrag } = await page.evaluate(() => new Promise((resolve) => {
        webkit.messageHandlers.quillfern.postMessage = async ({ type, payload }) =>
            type === "dragRegions" && resolve(payload);
        document.querySelector(".head").style.marginTop = "1px"; // has them told again
    }));
    const title = await page.getByRole("heading", { level: 1 }).boundingBox();
    assert.deepEqual(noDrag.map(({ x }) => x >= title.x + title.width), [true, true]);
});

test("A role of one's own moves no choice", async () => {
    await show("?surface=onboarding&state=role");
    const height = async () => (await page.locator("main").boundingBox()).height;
    await page.getByRole("radio", { name: "Sales" }).click();
    const before = await height();
    await page.getByRole("radio", { name: "Something else" }).click();
    await page.locator("input:focus").waitFor();
    assert.equal(await height(), before);
});

test("The frond moves without an animation that runs", async () => {
    await show("?surface=companion&state=live");
    const leaflets = page.locator(".frond .pair").first();
    const first = await leaflets.evaluate((each) => getComputedStyle(each).transform);
    await page.waitForFunction(
        (first) => getComputedStyle(document.querySelector(".frond .pair")).transform !== first, first);
    assert.deepEqual(await leaflets.evaluate((each) => each.getAnimations().map(({ playState }) => playState)),
        ["paused"]);
});

test("Nothing is deleted or forgotten before the person has said so", async () => {
    for (const [state, name, deed] of [
        ["history&state=projects", "Delete project", "history/deleteProject"],
        ["history&state=sessions", "Delete all", "history/clearSessionHistory"],
        ["companion&state=settings", "Forget", "companion/clearWorkflowMemory"],
        ["companion&state=settings", "Delete", "companion/clearAllUserData"],
    ]) {
        await show(`?surface=${state}`);
        await listen();
        await click(name);
        const question = page.getByRole("alertdialog");
        await question.waitFor({ timeout: 5000 });
        assert.deepEqual(await asked(deed), [], name);
        await question.getByRole("button").first().click();
        assert.equal((await asked(deed)).length, 1, name);
    }
});

test("Who is asked about one project and chooses another isn't asked about that one", async () => {
    await show("?surface=history&state=projects");
    await click("Delete project");
    await page.getByRole("option", { name: "Weekly product video" }).click();
    await page.getByRole("heading", { name: "Weekly product video" }).waitFor();
    assert.equal(await page.getByRole("alertdialog").count(), 0);
});

test("What hides and pauses does so", async () => {
    for (const [state, names, type, payload] of [
        ["companion&state=settings", ["Hide an app", "Firefox"], "companion/addScreenCaptureApplication",
            { bundleIdentifier: "firefox" }],
        ["companion&state=live", ["Pause"], "companion/setListeningActive", { isActive: false }],
        ["adaptive-bar&state=listening", ["Pause"], "setListeningActive", { isActive: false }],
    ]) {
        await show(`?surface=${state}`);
        await listen();
        for (const name of names) await click(name);
        assert.deepEqual(await asked(type), [{ type, payload }]);
    }
});

test("What is typed on the bar outlasts a question that comes back", async () => {
    await show("?surface=adaptive-bar&state=question");
    const { textPrompt } = await madeUpState();
    await listen({ sendPrompt: [null] });
    const field = page.getByRole("textbox");
    const comesBack = async (id, text) => {
        await send("adaptiveBar/state", { textPrompt: { ...textPrompt, returnedQuestion: { id, text } } });
        await painted();
    };
    await comesBack(1, "Which one?");
    await field.press("Enter");
    await field.fill("Or that?");
    await page.evaluate(() => answer({ accepted: false }));
    await painted();
    assert.equal(await field.inputValue(), "Which one? Or that?");
    await comesBack(2, "Where?");
    assert.equal(await field.inputValue(), "Which one? Or that?");
});

test("Who pastes more than fits is told", async () => {
    await show("?surface=adaptive-bar&state=question");
    await page.getByRole("textbox").evaluate((field) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/plain", "x".repeat(4001));
        field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
    });
    await page.getByText("Only the first 4,000 characters fit").waitFor({ timeout: 5000 });
});

test("The edge of an empty field can be seen", async () => {
    const brightness = (color) => {
        const parts = color.match(/\d+/g).map((part) => part / 255);
        const [red, green, blue] = parts.map((part) => (part <= 0.04 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4));
        return 0.05 + 0.2126 * red + 0.7152 * green + 0.0722 * blue;
    };
    for (const theme of ["light", "dark"]) {
        await show(`?surface=start-project&state=questions&theme=${theme}`);
        const colors = await page.locator(".input").last().evaluate((field) => [
            getComputedStyle(field).borderColor,
            getComputedStyle(field).backgroundColor,
            getComputedStyle(field.closest(".panel")).backgroundColor,
        ]);
        const [edge, ...others] = colors.map(brightness);
        for (const other of others) assert.ok(Math.max(edge / other, other / edge) > 3, `${theme}: ${colors}`);
    }
});

test("Answers to the planner outlast a plan that is canceled or fails", async () => {
    const asking = (question) => ({ kind: "clarify", questions: [{ id: question, question }] });
    await show("?surface=start-project&state=talk");
    const failure = { kind: "error", message: "No" };
    await listen({ generatePlan: [asking("Which one?"), asking("When?"), null, failure] });
    await click("Write the plan");
    await page.getByLabel("Which one?").fill("The red one");
    await click("Continue");
    await page.getByLabel("When?").fill("In May");
    for (const wayBack of ["Cancel", "Change my answers"]) {
        await click("Continue");
        await click(wayBack);
        assert.equal(await page.getByLabel("When?").inputValue({ timeout: 5000 }), "In May");
    }
    assert.deepEqual((await asked("generatePlan")).at(-1).payload.clarificationAnswers,
        [{ question: "When?", answer: "In May" }, { question: "Which one?", answer: "The red one" }]);
});
