// node round.mjs <folder>: goes through the whole program, in English and Chinese, light and dark,
// and leaves a picture of the screen after each step. For eyes, after changes of what is shown.
import { execFile } from "node:child_process";
import { mkdir, readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { makeBrowser } from "./Browser.mjs";
import { endSession, goThroughOnboarding } from "./deeds.mjs";
import { Desktop } from "./Desktop.mjs";
import { choose, press, type } from "./Pages.mjs";
import { Quillfern } from "./Quillfern.mjs";

const run = promisify(execFile);
const folder = process.argv[2];
let pictures = 0;

// What can't be done is told, and the round goes on.
async function step(name, act) {
    await act().catch(({ message }) => console.log(`${name}: ${message.split("\n")[0]}`));
    await sleep(1000); // for what moves
    const file = `${folder}/${String(++pictures).padStart(2, "0")} ${name}.png`;
    await run("import", ["-window", "root", file]);
}

async function goRound(quillfern, language) {
    const texts = JSON.parse(await readFile(`../../webui/src/texts/${language}.json`, "utf8"));
    const click = async (surface, text, role = "button") => {
        const page = await quillfern.page(surface);
        await choose(page.getByRole(role, { name: texts[text], exact: role !== "tab" }).first());
    };
    const ask = async (words) => {
        await type((await quillfern.page("adaptive-bar")).getByRole("textbox"), words);
        await press("Return");
        await sleep(4000);
    };
    const see = (name, ...clicks) => step(`${language} ${name}`, async () => {
        for (const each of clicks) await (typeof each === "function" ? each() : click(...each));
    });
    const panel = () => quillfern.openFromTray();

    await see("home", panel);
    await see("settings", ["companion", "settings"]);
    await see("dark", ["companion", "settings.dark", "radio"], ["companion", "back"]);
    await see("projects", ["companion", "companion.history"]);
    await see("sessions", ["history", "history.sessions", "tab"]);
    await see("tasks", ["history", "history.tasks", "tab"]);
    await see("ways to start", ["history", "close"], ["adaptive-bar", "bar.waysToStart"]);
    await see("question", () => press("Escape"), ["adaptive-bar", "bar.typeInstead"], () => ask("What is this?"));
    await see("session", ["adaptive-bar-menu", "bar.start"]);
    await see("plan", () => ask("make a plan for a website"));
    await see("transcript", ["adaptive-bar-menu", "bar.transcript", "tab"]);
    await see("now", ["adaptive-bar-menu", "bar.now", "tab"]);
    await see("companion in a session", panel);
    await see("end", ["companion", "close"], ["adaptive-bar-menu", "bar.end"]);
    await see("summary", ["adaptive-bar", "bar.end.summarize"], () => sleep(3000));
    await see("new project", ["adaptive-bar", "close"], panel, ["companion", "companion.newProject"]);
    await see("challenges", ["start-project", "close"], panel, ["companion", "challenges"]);
    await see("light", ["challenge", "close"], panel, ["companion", "settings"], ["companion", "settings.light", "radio"]);
    await click("companion", "back");
}

await mkdir(folder, { recursive: true });
const desktop = await Desktop.open();
const quillfern = new Quillfern(desktop);
quillfern.hasTray = false; // at some scales the icon isn't found
try {
    await quillfern.start();
    await goThroughOnboarding(quillfern, await makeBrowser(quillfern.address));
    await step("first session", () => sleep(2000));
    await endSession(quillfern, "Set up Claude Code");
    await goRound(quillfern, "en");
    await quillfern.quit();
    Object.assign(process.env, { LANG: "zh_TW.UTF-8", LANGUAGE: "zh_TW" });
    await quillfern.start();
    await goRound(quillfern, "zh-Hant-TW");
} finally {
    await desktop.close();
}
