import assert from "node:assert/strict";
import { setTimeout as sleep } from "node:timers/promises";
import { until } from "./Desktop.mjs";
import { press } from "./Pages.mjs";

// What follows runs in the pages.

const hasKeyboard = () => document.hasFocus();

// Changes with each step of the focus.
function place() {
    const focused = document.hasFocus() && document.activeElement;
    const row = focused && focused.getAttribute("aria-activedescendant");
    return [[...document.querySelectorAll("*")].indexOf(focused), row].join();
}

// "inGroup": where the arrow keys lead to it.
function distanceTo(element) {
    const focused = document.hasFocus() && document.activeElement;
    if (!focused) return "away";
    const row = focused.getAttribute("aria-activedescendant");
    if (focused === element || (row && row === element.id)) return "there";
    const group = element.closest("[role=tablist], [role=radiogroup], [role=listbox]");
    return group?.contains(focused) ? "inGroup" : "away";
}

function isFocusVisible() {
    const focused = document.activeElement;
    const { boxShadow, outlineStyle } = getComputedStyle(focused.closest(".composer") ?? focused);
    return focused.matches(":focus-visible") && (outlineStyle !== "none" || boxShadow !== "none");
}

async function step(key, context) {
    const places = () =>
        Promise.all(context.pages().map((page) => page.evaluate(place).catch(() => ""))).then(String);
    const before = await places();
    await press(key);
    // Some of the bar's controls belong to no page.
    const end = Date.now() + 500;
    while ((await places()) === before && Date.now() < end) await sleep(10);
}

// Chooses an element as somebody does who has no mouse and has to see where the focus is.
export function chooserByKeys(quillfern) {
    return async function choose(element, times = 1) {
        await element.waitFor();
        await until("the control to be enabled", () => element.isEnabled());
        const page = element.page();
        const isOnBar = (each) => each.url().includes("surface=adaptive-bar");
        if (isOnBar(page)) {
            const bar = page.context().pages().filter(isOnBar);
            if (!(await Promise.all(bar.map((each) => each.evaluate(hasKeyboard)))).includes(true)) {
                const panel = await quillfern.openFromTray();
                await choose(panel.getByRole("button", { name: "Go to the bar" }));
            }
        }
        const isRow = (await element.getAttribute("role")) === "option";
        for (let steps = 0; ; ++steps) {
            const distance = await element.evaluate(distanceTo);
            if (distance === "there") break;
            assert.ok(steps < 60, `The keys don't lead to ${element}`);
            await step(distance === "away" ? "Tab" : isRow ? "Down" : "Right", page.context());
        }
        assert.ok(await page.evaluate(isFocusVisible), `The focus can't be seen at ${element}`);
        const isField = await element.evaluate((each) => each.matches("input, textarea"));
        if (!isField) await press(...Array(times).fill("Return"));
    };
}
