import { basename } from "node:path";
import { freePort } from "./Browser.mjs";
import { Desktop, until } from "./Desktop.mjs";
import { choose, Pages } from "./Pages.mjs";

// Goes a way through the program on a desktop of its own. Tells what every page shows when it fails.
export async function travel(test, way) {
    const desktop = await Desktop.open();
    test.after(() => desktop.close());
    const quillfern = new Quillfern(desktop);
    try {
        await way(quillfern, desktop);
    } catch (error) {
        console.error(await quillfern.describe());
        throw error;
    }
}

// The program as ./run starts it.
export class Quillfern {
    #desktop;
    #program;
    #pages;
    // Without a tray, a further start opens the companion panel.
    hasTray = true;

    constructor(desktop) {
        this.#desktop = desktop;
    }

    async start() {
        const port = await freePort();
        process.env.QTWEBENGINE_REMOTE_DEBUGGING = `127.0.0.1:${port}`;
        this.#program = this.#desktop.start("../../run");
        this.address = (await this.#program.said(/listens on (http\S+)\n/))[1];
        this.#pages = await Pages.connect(port);
    }

    // As the desktop does for its menu and for links. The running program shows itself.
    async startAgain() {
        const start = this.#desktop.start("../../scripts/start");
        const result = await start.ended;
        if (result !== 0 || /listens on/.test(start.output))
            throw new Error(`A further start: ${result}\n${start.output}`);
    }

    // The page of a panel or bar, as soon as it is open.
    page(surface) {
        return this.#pages.find(new RegExp(`surface=${surface}$`));
    }

    get surfaces() {
        return this.#pages.all.map((page) => new URL(page.url()).searchParams.get("surface"));
    }

    // The companion panel, which the tray icon shows and hides.
    async openFromTray() {
        const isShown = (page) => page.evaluate(() => document.visibilityState === "visible");
        const open = this.#pages.all.find((page) => page.url().endsWith("surface=companion"));
        if (!this.hasTray) await this.startAgain();
        else if (!open || !(await isShown(open))) await this.#desktop.clickTrayIcon();
        const panel = await this.page("companion");
        await until("the companion panel", () => isShown(panel));
        return panel;
    }

    async quit() {
        const panel = await this.openFromTray();
        await choose(panel.getByRole("button", { name: "Settings" }));
        await choose(panel.getByRole("button", { name: "Quit" }));
        await until("the program to end", () => this.#program.hasEnded);
        if ((await this.#program.ended) !== 0) throw new Error("It failed at the end");
        await until("its helpers to end", async () =>
            !(await this.#desktop.processes()).some(({ program }) => /quillfern|QtWebEngine/.test(basename(program))));
        await this.#pages.disconnect();
    }

    get output() {
        return this.#program?.output;
    }

    // What somebody would see and read who came to help.
    async describe() {
        const pages = (this.#pages?.all ?? []).map(async (page) => {
            const words = page.locator("body").ariaSnapshot({ timeout: 5000 });
            return `${page.url()}\n${await words.catch(({ message }) => message)}`;
        });
        return [this.output, ...(await Promise.all(pages))].join("\n\n");
    }
}
