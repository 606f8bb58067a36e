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

// Where the middle of an element is on the screen, once it takes clicks and stands still in a window
// that does, too.
export async function placeOf(element) {
    await element.click({ trial: true, timeout: 60_000 });
    const isOurs = element.page().url().startsWith("app:");
    const scale = isOurs ? Number(process.env.QT_SCALE_FACTOR ?? 1) : 1;
    let last;
    return until("the window to stand still", async () => {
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
        return String(before) === String(last) && last;
    });
}

let lastClick = { place: [0, 0], time: 0 };

async function click(element, times = 1) {
    const place = await placeOf(element);
    const isNear = place.every((each, axis) => Math.abs(each - lastClick.place[axis]) < 10);
    // Sooner it would be a double click.
    if (isNear) await sleep(lastClick.time + 400 - Date.now());
    await run("xdotool", ["mousemove", ...place, "click", "--repeat", String(times), "--delay", "100", "1"]);
    lastClick = { place, time: Date.now() };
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
