import assert from "node:assert/strict";
import { test } from "node:test";
import { address, page, show } from "./madeUpPages.mjs";

test("Whatever takes the focus tells a screen reader what it is", async () => {
    await page.goto(address);
    const states = await page.locator("a").evaluateAll((links) => links.map(({ search }) => search));
    assert.ok(states.length > 50);
    const tree = await page.context().newCDPSession(page);
    for (const state of states) {
        await show(state);
        const { nodes } = await tree.send("Accessibility.getFullAXTree");
        const controls = nodes.filter(({ ignored, properties }) =>
            !ignored && properties?.some(({ name, value }) => name === "focusable" && value.value));
        assert.ok(controls.length, state);
        for (const { name, role } of controls)
            assert.ok(name.value.trim() && role.value !== "generic", `${state}: ${role.value} "${name.value}"`);
    }
});

test("News is in a live region", async () => {
    const news = [
        ["?surface=adaptive-bar&state=transcript", "log"],
        ["?surface=adaptive-bar&state=earlierQuestions", "log"],
        ["?surface=adaptive-bar&state=summary", "alert"],
        ["?surface=adaptive-bar&state=summaryFailure", "alert"],
        ["?surface=companion&state=live", "log"],
        ["?surface=companion&state=failed", "alert"],
        ["?surface=start-project&state=talk", "log"],
        ["?surface=start-project&state=result", "status", "Your plan has 12 steps."],
        ["?surface=start-project&state=failure", "alert"],
    ];
    for (const [state, role, words = /\w/] of news) {
        await show(state);
        await page.getByRole(role).filter({ hasText: words }).first().waitFor({ timeout: 5000 });
    }
});
