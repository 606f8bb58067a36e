import { execFile } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { chromium } from "playwright-core";
import { until } from "./Desktop.mjs";

const run = promisify(execFile);

// The pages of a running Chromium, found and read by its debugging port. Hands and keys are real.
export class Pages {
    #browser;

    static async connect(port) {
        const pages = new Pages();
        const address = `http://127.0.0.1:${port}`;
        await until(`pages at port ${port}`, async () => {
            const targets = await fetch(`${address}/json/list`).then((reply) => reply.json(), () => []);
            return targets.some(({ type }) => type === "page");
        });
        pages.#browser = await chromium.connectOverCDP(address, { noDefaults: true });
        return pages;
    }

    get all() {
        return this.#browser.contexts().flatMap((context) => context.pages());
    }

    // The page with such an address, as soon as there is one.
    find(address) {
        return until(`a page at ${address}`, () => this.all.find((page) => address.test(page.url())));
    }

    disconnect() {
        return this.#browser.close();
    }
}

// Where the middle of an element is on the screen, once it takes clicks, is in sight and stands still
// in a window that does, too.
export async function placeOf(element) {
    await element.click({ trial: true, timeout: 60_000 });
    const isOurs = element.page().url().startsWith("app:");
    const scale = isOurs ? Number(process.env.QT_SCALE_FACTOR ?? 1) : 1;
    const stillTime = 200; // the bar lets go 150 ms after the pointer has left it
    let last, since;
    return until("the window to stand still", async () => {
        if (await element.page().locator("html[data-unseen]").count()) return (last = null);
        const { x, y, width, height } = await element.boundingBox();
        const corner = await element.page().evaluate(() => {
            // Panels have no frame, and one that was hidden may tell its earlier size.
            if (location.protocol === "app:") return { x: screenX, y: screenY };
            const frame = (window.outerWidth - window.innerWidth) / 2;
            return { x: screenX + frame, y: screenY + window.outerHeight - window.innerHeight - frame };
        });
        const place = [corner.x + x + width / 2, corner.y + y + height / 2].map((each) => each * scale);
        const before = last;
        last = place.map((each) => String(Math.round(each)));
        if (String(before) !== String(last)) since = Date.now();
        return Date.now() - since >= stillTime && last;
    });
}

const doubleClickTime = 400;

// What lies below the pointer already is looked at for a moment: a click that comes sooner is taken
// for one that was meant for what lay there before.
async function click(element, times = 1) {
    let place = await placeOf(element);
    const { stdout } = await run("xdotool", ["getmouselocation"]);
    const pointer = stdout.match(/\d+/g);
    const isBelowPointer = () => place.every((each, axis) => Math.abs(each - pointer[axis]) < 30);
    for (let seen; isBelowPointer() && String(seen) !== String(place); ) {
        seen = place;
        await sleep(doubleClickTime + 50);
        place = await placeOf(element);
    }
    await run("xdotool", ["mousemove", ...place, "click", "--repeat", String(times), "--delay", "100", "1"]);
}

// Clicks the element, unless somebody has no mouse.
export let choose = click;
export const putMouseAway = (chooseByKeys) => (choose = chooseByKeys);

// Takes the place of what stood in the field.
export async function type(element, words) {
    await choose(element);
    await press("ctrl+a");
    await run("xdotool", ["type", "--delay", "5", words]);
}

export function press(...keys) {
    return run("xdotool", ["key", ...keys]);
}
