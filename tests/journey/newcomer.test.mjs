import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { createServer } from "node:net";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium } from "playwright-core";
import { makeBrowser } from "./Browser.mjs";
import {
    changeUser,
    endSession,
    expectHiddenTokens,
    expectEverything,
    expectNothingOf,
    findSession,
    getPlanDone,
    goThroughOnboarding,
    planProject,
    spendSessionTalking,
    startChallengeOnWebsite,
    talk,
} from "./deeds.mjs";
import { until } from "./Desktop.mjs";
import { travel } from "./Quillfern.mjs";

test("A newcomer signs in, talks, gets a plan done and finds everything again", (t) =>
    travel(t, async (quillfern, desktop) => {
        await quillfern.start();
        const browser = await makeBrowser(quillfern.address);
        await goThroughOnboarding(quillfern, browser);
        await expectHiddenTokens(quillfern);
        await talk(desktop, quillfern);
        await getPlanDone(quillfern);
        await endSession(quillfern, "Set up Claude Code");
        await findSession(quillfern, "Set up Claude Code");
        await spendSessionTalking(desktop, quillfern);
        await planProject(quillfern);
        await startChallengeOnWebsite(quillfern, browser);
        await endSession(quillfern, "Launch vibe-coded SaaS");

        await changeUser(quillfern, browser, "ben@quillfern.example");
        await expectNothingOf(quillfern, ["ada", "Claude Code", "Website", "Blog", "Launch"]);
        await changeUser(quillfern, browser, "ada@quillfern.example");
        await quillfern.quit();

        await quillfern.start();
        await expectEverything(quillfern);
        await quillfern.startAgain();
        await quillfern.quit();
    }),
);

for (const signal of ["SIGINT", "SIGHUP", "SIGTERM"])
    test(`What ${signal} ends can still save its work in the local service, which then ends, too`, async (t) => {
        const options = { detached: true, stdio: ["pipe", "pipe", "inherit"] };
        const stubborn = `trap '' ${signal.slice(3)}; exec cat`;
        const command = spawn("../../scripts/with-service", ["sh", "-c", stubborn], options);
        t.after(() => command.kill("SIGKILL"));
        command.stdin.write("ready\n");
        let output = "";
        command.stdout.on("data", (text) => (output += text));
        await until("the command", () => output.includes("ready"));
        const [address] = output.match(/http\S+/);
        const answers = () => fetch(address).then(() => true, () => false);

        process.kill(-command.pid, signal);
        await sleep(200); // the service would be gone by then
        assert.ok(await answers());
        command.stdin.end();
        await until("the service to end", async () => !(await answers()));
    });

async function startService(t) {
    const command = spawn("../../scripts/with-service", ["cat"], { stdio: ["pipe", "pipe", "inherit"] });
    t.after(() => command.kill());
    let output = "";
    command.stdout.on("data", (text) => (output += text));
    await until("the service", () => output.includes("\n"));
    return { command, address: output.match(/http\S+/)[0] };
}

test("A local service that dies comes back at its address, which nobody can take meanwhile", async (t) => {
    const { command, address } = await startService(t);
    const childOf = (id) => Number(execFileSync("pgrep", ["--parent", id]));
    // Each question has its own connection: the last one's may still seem to be there.
    const answers = () => fetch(address, { headers: { connection: "close" } }).then(() => true, () => false);

    for (let death = 0; death < 2; ++death) {
        const service = childOf(childOf(command.pid));
        process.kill(service, "SIGKILL");
        await until("the service to end", () => !existsSync(`/proc/${service}`));
        const thief = createServer().listen(new URL(address).port, "127.0.0.1").unref();
        await assert.rejects(once(thief, "listening"), { code: "EADDRINUSE" });
        assert.ok(await answers(), "who asks meanwhile waits for the next one");
    }
    command.stdin.end();
    await until("the service to end", async () => !(await answers()));
});

async function openBrowser(t) {
    const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", chromiumSandbox: false });
    t.after(() => browser.close());
    return browser.newPage();
}

test("A long address stays in its button", async (t) => {
    const { address } = await startService(t);
    const page = await openBrowser(t);
    await page.goto(`${address}/auth/v1/authorize`);
    const widths = await page.getByRole("button").last().evaluate((button) => {
        button.textContent = `${"a".repeat(60)}@quillfern.example`;
        return [button.scrollWidth, button.clientWidth];
    });
    assert.equal(widths[0], widths[1]);
});

test("The page that leads back to Quillfern stays, and does so only when it is opened anew", async (t) => {
    const { address } = await startService(t);
    const page = await openBrowser(t);
    // What asks for the program's link asks for a page here, which tells who it was.
    await page.route("**/auth/callback*", async (route) => {
        const response = await route.fetch();
        const body = (await response.text()).replace("quillfern://auth/callback", "/feedback");
        await route.fulfill({ response, body });
    });
    const asked = [];
    page.on("request", (request) => {
        if (request.url().includes("/feedback")) asked.push(request.frame() === page.mainFrame() ? "page" : "frame");
    });
    const load = { waitUntil: "networkidle" };
    await page.goto(`${address}/auth/callback?code=1`, load);
    assert.deepEqual(asked, ["frame"]);
    await page.reload(load);
    await page.goto(address, load);
    await page.goBack(load);
    assert.deepEqual(asked, ["frame"]);
});
