// node picture.mjs <file>: a project half done, beside the terminal in which it is done.
import { execFile } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { makeBrowser } from "./Browser.mjs";
import { goThroughOnboarding } from "./deeds.mjs";
import { Desktop, until } from "./Desktop.mjs";
import { choose, Pages, placeOf, press, type } from "./Pages.mjs";
import { Quillfern } from "./Quillfern.mjs";

const run = promisify(execFile);

const prompt = (folder) => `\\033[32mada@desk\\033[0m:\\033[36m${folder}\\033[0m$ `;
const terminal = `${prompt("~")}mkdir website && cd website
${prompt("~/website")}node --version
bash: node: command not found
${prompt("~/website")}`;

async function openTerminal(desktop) {
    const script = `${process.env.HOME}/terminal`;
    await writeFile(script, `printf '${terminal}'; exec sleep infinity`);
    const look = ["-fa", "DejaVu Sans Mono", "-fs", "12", "-bg", "#20242a", "-fg", "#d5d9df"];
    desktop.start("xterm", [...look, "-T", "Terminal", "-geometry", "118x28+100+110", "-e", "sh", script]);
    await until("the terminal", () =>
        run("xdotool", ["search", "--onlyvisible", "--name", "^Terminal$"]).then(() => true, () => false));
}

// Out of the way of what is written there
async function moveBar(tabs, x, y) {
    const place = await placeOf(tabs.getByRole("status"));
    const step = ["mousemove_relative", "--sync", "--", String(x / 2), String(y / 2)];
    await run("xdotool", ["mousemove", ...place, "mousedown", "1", ...step, ...step, "mouseup", "1"]);
}

async function doSteps(bar, count) {
    const done = bar.getByRole("list", { name: "Plan" }).getByRole("listitem").filter({ hasText: "Done:" });
    for (let number = 1; number <= count; ++number) {
        await type(bar.getByRole("textbox"), "done");
        await press("Return");
        await until(`${number} done steps`, async () => (await done.count()) === number);
    }
}

const desktop = await Desktop.open();
const quillfern = new Quillfern(desktop);
try {
    await quillfern.start();
    const browserPort = await makeBrowser(quillfern.address);
    await goThroughOnboarding(quillfern, browserPort);
    const browser = await Pages.connect(browserPort);
    await Promise.all(browser.all.map((page) => page.close()));
    await openTerminal(desktop);

    const tabs = await quillfern.page("adaptive-bar-menu");
    const bar = await quillfern.page("adaptive-bar");
    await choose(tabs.getByRole("tab", { name: "Plan" }));
    await doSteps(bar, 2);
    await tabs.getByRole("status").getByText("Live session active").waitFor(); // it has finished speaking
    await moveBar(tabs, 250, -220);
    await run("xdotool", ["mousemove", "1430", "890"]);
    await until("the bar to stand still", () => bar.evaluate(() => !document.getAnimations().length));
    await run("import", ["-window", "root", "-crop", "1186x582+100+110", "+repage", "+dither", "-colors", "250", process.argv[2]]);
} catch (error) {
    console.error(await quillfern.describe());
    throw error;
} finally {
    await desktop.close();
}
