import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { until } from "./Desktop.mjs";
import { choose, Pages, press, type } from "./Pages.mjs";

// What people do with Quillfern, each from a window that is open to what they wait for.

export async function goThroughOnboarding(quillfern, browserPort, email = "ada@quillfern.example") {
    const onboarding = await quillfern.page("onboarding");
    const press = (name) => choose(onboarding.getByRole("button", { name }));
    const reach = (name) => onboarding.getByRole("heading", { name }).waitFor();
    await press("Sign in with Google");
    await signIn(browserPort, email);

    await reach("How you work together");
    await press("Continue");
    await reach("What do you do?");
    await choose(onboarding.getByText("Engineering"));
    await press("Continue");
    await reach("Let Quillfern see the screen");
    await press("Allow: Read the picture");
    await press("Continue");
    await reach("Let it hear you");
    await choose(onboarding.getByRole("button", { name: "Continue" }), 2); // as many click everything
    await reach("What shall we make first?");
    await press(/^Set up Claude Code/);
    await until("onboarding to close", () => !quillfern.surfaces.includes("onboarding"));
}

export async function signIn(browserPort, email) {
    const browser = await Pages.connect(browserPort);
    const page = await browser.find(/authorize/);
    await type(page.getByLabel("E-mail"), email);
    await press("Return");
    await page.waitForURL(/callback/);
    await browser.disconnect();
}

// What proves who is signed in lies in the secret service alone. Only the local service keeps it,
// too.
export async function expectHiddenTokens(quillfern) {
    const token = Buffer.from('{"alg":"none"}').toString("base64url");
    const search = ["-rl", "--binary-files=text", "--exclude-dir=quillfern-service", token, "."];
    const files = await promisify(execFile)("grep", search, { cwd: process.env.HOME }).catch(
        ({ code, stdout }) => (assert.equal(code, 1), { stdout }));
    assert.equal(files.stdout, "");
    assert.ok(!quillfern.output.includes(token));
}

export async function talk(desktop, quillfern) {
    const tabs = await quillfern.page("adaptive-bar-menu");
    const bar = await quillfern.page("adaptive-bar");
    await bar.getByRole("list", { name: "Plan" }).waitFor();
    await choose(tabs.getByRole("tab", { name: "Transcript" }));
    await bar.getByText("Next: Open a terminal.").waitFor();
    // Speaks when Quillfern has finished.
    await tabs.getByRole("status").getByText("Live session active").waitFor();
    await desktop.silence();
    const isAwake = await desktop.fallAsleep();
    await desktop.interrupt("What can you do?");
    await bar.getByText("What can you do", { exact: true }).waitFor();
    await bar.getByText("I can make a plan").waitFor();
    await until("the answer to wake the display", isAwake);
    await desktop.interrupt("What's next?");
    const next = bar.getByText("What's next", { exact: true });
    await next.waitFor();

    // Who speaks beside a locked screen isn't heard.
    await desktop.setLocked(true);
    await desktop.say("What does this error say?");
    await desktop.setLocked(false);
    await desktop.say("What's next?");
    await next.nth(1).waitFor();
    assert.equal(await bar.getByText("error").count(), 0);
}

// Nothing is typed. The mouse only turns pages.
export async function spendSessionTalking(desktop, quillfern) {
    const tabs = await quillfern.page("adaptive-bar-menu");
    const bar = await quillfern.page("adaptive-bar");
    const failing = desktop.start("xterm", [
        ...["-fa", "monospace", "-fs", "12", "-bg", "black", "-fg", "white", "-geometry", "60x12+40+200"],
        ...["-e", "bash -c 'build-website; sleep 600'"],
    ]);
    await choose(bar.getByRole("button", { name: "Start Session" }));
    await tabs.getByRole("button", { name: "End" }).waitFor();

    const steps = bar.getByRole("list", { name: "Plan" }).getByRole("listitem");
    await desktop.say("Make a plan for a website.");
    await steps.getByText("Write down the site's purpose").waitFor();
    await desktop.say("What does this error say?");
    await choose(tabs.getByRole("tab", { name: "Transcript" }));
    await bar.getByText(/It says .*command not found/).waitFor();
    await choose(tabs.getByRole("tab", { name: "Plan" }));
    await desktop.say("Done.");
    await steps.filter({ hasText: "Done:" }).first().waitFor();
    await failing.end();
    await endSession(quillfern, /Website/);
}

export async function getPlanDone(quillfern) {
    const tabs = await quillfern.page("adaptive-bar-menu");
    const bar = await quillfern.page("adaptive-bar");
    await choose(tabs.getByRole("tab", { name: "Plan" }));
    const steps = bar.getByRole("list", { name: "Plan" }).getByRole("listitem");
    await steps.first().waitFor();
    const count = await steps.count();
    assert.equal(await steps.first().innerText(), "Now:\nOpen a terminal");
    for (let done = 1; done <= count; ++done) {
        await type(bar.getByRole("textbox"), "done");
        await press("Return");
        await until(`${done} done steps`, async () =>
            (await steps.filter({ hasText: "Done:" }).count()) === done);
    }
}

export async function endSession(quillfern, title) {
    const tabs = await quillfern.page("adaptive-bar-menu");
    const bar = await quillfern.page("adaptive-bar");
    await choose(tabs.getByRole("button", { name: "End" }));
    await choose(bar.getByRole("button", { name: "Summarize and end" }));
    const summary = bar.getByRole("region", { name: "Session summary" });
    await summary.getByRole("heading", { name: title }).waitFor();
    await choose(bar.getByRole("button", { name: "Close" }), 2); // "Start Session" comes to lie there
    await bar.getByRole("button", { name: "Start Session" }).waitFor();
}

export async function findSession(quillfern, title) {
    const panel = await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: "Projects and history" }));
    const history = await quillfern.page("history");
    await choose(history.getByRole("tab", { name: "Sessions" }));
    await choose(history.getByRole("option", { name: title }));
    const session = history.getByRole("article", { name: title });
    await session.getByText("Well done, that was the last step.").first().waitFor();
    await choose(history.getByRole("button", { name: "Close" }));
}

// Answers questions until there is a plan.
export async function planProject(quillfern) {
    const panel = await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: "Start a new project" }));
    const project = await quillfern.page("start-project");
    const answers = [
        ["What would you like to make or learn?", "A blog"],
        ["Where do you start from?", "I start from zero"],
        ["How much time do you have for it?", "This weekend"],
    ];
    for (const [question, answer] of answers) {
        await project.getByRole("listitem").getByText(question).waitFor();
        await type(project.getByRole("textbox"), answer);
        await press("Return");
    }
    await choose(project.getByRole("button", { name: "Write the plan" }));
    await type(project.getByLabel(/^What should exist/), "Three posts that friends can read");
    await choose(project.getByRole("button", { name: "Continue" }));
    await project.getByText("Your plan has 7 steps.").waitFor();
    await choose(project.getByRole("button", { name: "Done" }));
}

export async function startChallengeOnWebsite(quillfern, browserPort) {
    const panel = await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: "Browse templates" }));
    const browser = await Pages.connect(browserPort);
    const page = await browser.find(/projects$/);
    await choose(page.getByRole("link", { name: "Launch a product" }));
    const tabs = await quillfern.page("adaptive-bar-menu");
    await tabs.getByRole("button", { name: "End" }).waitFor();
    await browser.disconnect();
    // A session in which nobody said anything would leave nothing.
    const bar = await quillfern.page("adaptive-bar");
    await type(bar.getByRole("textbox"), "What comes first?");
    await press("Return");
}

export async function darken(quillfern) {
    const panel = await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: "Settings" }));
    await choose(panel.getByRole("radio", { name: "Dark" }));
    await panel.locator("html[data-theme=dark]").waitFor();
    await press("Escape"); // leads back
    await panel.getByRole("heading", { name: "Quillfern" }).waitFor();
}

// After a new start: nothing is asked, and nothing has gone.
export async function expectEverything(quillfern) {
    const bar = await quillfern.page("adaptive-bar");
    await bar.getByRole("button", { name: "Start Session" }).waitFor();
    await findSession(quillfern, "Set up Claude Code");

    const panel = await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: "Projects and history" }));
    const history = await quillfern.page("history");
    await choose(history.getByRole("tab", { name: "Projects" }));
    await choose(history.getByRole("option", { name: /^Blog/ }));
    await history.getByRole("article").getByText("List ten post ideas").waitFor();
    await choose(history.getByRole("button", { name: "Close" }));

    await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: /^Launch/ }));
    const challenges = await quillfern.page("challenge");
    await challenges.getByRole("heading", { name: "Launch vibe-coded SaaS" }).waitFor();
    await choose(challenges.getByRole("button", { name: "Close" }));
    assert.ok(!quillfern.surfaces.includes("onboarding"));
}

// Somebody else takes the place of who is signed in.
export async function changeUser(quillfern, browserPort, email) {
    const panel = await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: "Settings" }));
    await choose(panel.getByRole("button", { name: "Sign out" }));
    await choose(panel.getByRole("button", { name: "Sign in with Google" }));
    await signIn(browserPort, email);
    const onboarding = await quillfern.page("onboarding");
    await onboarding.getByRole("heading", { name: "How you work together" }).waitFor();
    await choose(onboarding.getByRole("button", { name: "Close" }));
}

// Opens all that shows what somebody has done.
export async function expectNothingOf(quillfern, others) {
    const expectNothingAt = async (page) => {
        const words = await page.locator("body").ariaSnapshot();
        for (const other of others) assert.ok(!words.includes(other), `${other} is left in:\n${words}`);
    };
    const panel = await quillfern.openFromTray();
    await panel.getByRole("button", { name: "Start session" }).waitFor();
    await expectNothingAt(panel);
    await choose(panel.getByRole("button", { name: "Projects and history" }));
    const history = await quillfern.page("history");
    await history.getByText("Tell Quillfern what you want to make.").waitFor();
    await expectNothingAt(history);
    await choose(history.getByRole("tab", { name: "Sessions" }));
    await history.getByText("When a session ends").waitFor();
    await expectNothingAt(history);
    await choose(history.getByRole("button", { name: "Close" }));

    await quillfern.openFromTray();
    await choose(panel.getByRole("button", { name: "Challenges" }));
    const challenges = await quillfern.page("challenge");
    await challenges.getByText("No challenge yet").waitFor();
    await expectNothingAt(challenges);
    await choose(challenges.getByRole("button", { name: "Close" }));
    await expectNothingAt(await quillfern.page("adaptive-bar"));
}
