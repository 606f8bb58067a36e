import { spawn } from "node:child_process";
import { once } from "node:events";
import { after } from "node:test";
import { chromium } from "playwright-core";

// The pages in an ordinary browser, in each of their made-up states.
const options = { detached: true, env: { ...process.env, TMPDIR: process.env.HOME } };
const server = spawn("node", ["../../webui/build.mjs", "--serve"], options);
const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", chromiumSandbox: false });
after(() => {
    process.kill(-server.pid); // with its bundler
    return browser.close();
});
export const page = await browser.newPage();
await page.route("**/esbuild", (route) => route.abort()); // which reloads the page after each build
export const address = new URL("/", String(await once(server.stdout, "data"))).href;

export async function show(state) {
    await page.goto(new URL(state, address).href);
    await page.locator("html[data-state]").waitFor();
}
