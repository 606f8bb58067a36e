// node picture.mjs <file>: a project half done, beside the terminal in which it is done.
import { execFile } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { makeBrowser } from "./Browser.mjs";
import { goThroughOnboarding } from "./deeds.mjs";
import { Desktop, until } from "./Desktop.mjs";
import { choose, press, type } from "./Pages.mjs";
import { Quillfern } from "./Quillfern.mjs";

const run = promisify(execFile);

const terminal = `\\033[32mada@desk\\033[0m:\\033[34m~\\033[0m$ node --version
v18.20.4
\\033[32mada@desk\\033[0m:\\033[34m~\\033[0m$ mkdir website && cd website
\\033[32mada@desk\\033[0m:\\033[34m~/website\\033[0m$ `;

async function openTerminal(desktop) {
    const script = `${process.env.HOME}/terminal`;
    await writeFile(script, `printf '${terminal}'; exec sleep infinity`);
    const look = ["-fa", "DejaVu Sans Mono", "-fs", "12", "-bg", "#20242a", "-fg", "#d5d9df"];
    desktop.start("xterm", [...look, "-T", "Terminal", "-geometry", "104x34+180+130", "-e", "sh", script]);
    await until("the terminal", () =>
        run("xdotool", ["search", "--onlyvisible", "--name", "^Terminal$"]).then(() => true, () => false));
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
    await run("xsetroot", ["-solid", "#8fa59a"]);
    await quillfern.start();
    await goThroughOnboarding(quillfern, await makeBrowser(quillfern.address));
    await run("xdotool", ["search", "--onlyvisible", "--class", "chromium", "windowminimize", "%@"]);
    await openTerminal(desktop);

    const tabs = await quillfern.page("adaptive-bar-menu");
    const bar = await quillfern.page("adaptive-bar");
    await choose(tabs.getByRole("tab", { name: "Plan" }));
    await doSteps(bar, 2);
    await tabs.getByRole("status").getByText("Live session active").waitFor(); // it has finished speaking
    await run("xdotool", ["mousemove", "1430", "890"]);
    await until("the bar to stand still", () => bar.evaluate(() => !document.getAnimations().length));
    await run("import", ["-window", "root", "-crop", "1180x760+130+0", "+repage", "-colors", "250", process.argv[2]]);
} catch (error) {
    console.error(await quillfern.describe());
    throw error;
} finally {
    await desktop.close();
}
