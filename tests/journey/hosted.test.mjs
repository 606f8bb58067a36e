import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { makeBrowser } from "./Browser.mjs";
import { goThroughOnboarding } from "./deeds.mjs";
import { travel } from "./Quillfern.mjs";

test("The local service stands in for a provider only where it gives the tokens", () => {
    const hosted = { QUILLFERN_API_BASE_URL: "https://api.example", QUILLFERN_WEBSITE_BASE_URL: "https://web.example/" };
    const show = 'echo "${QUILLFERN_GEMINI_URL-real} ${QUILLFERN_OPENAI_URL-real} $SUPABASE_GOOGLE_REDIRECT_URL"';
    for (const [settings, expected, ...opener] of [
        [{}, "local local local/auth/callback"],
        [{}, "local local local/auth/callback", "../../scripts/with-service"], // as by a link, from a browser
        [{ OPENAI_API_KEY: "key" }, "local real local/auth/callback"],
        [{ GEMINI_API_KEY: "key" }, "real local local/auth/callback"],
        [hosted, "real real https://web.example/auth/callback"],
    ]) {
        const env = { HOME: process.env.HOME, PATH: process.env.PATH, ...settings };
        const command = [...opener, "sh", "-c", show];
        const output = execFileSync("../../scripts/with-service", command, { env, encoding: "utf8" });
        const [first, shown] = output.split("\n").slice(-3);
        assert.equal(shown.replaceAll(first.match(/http\S+/)[0], "local"), expected);
    }
});

test("With a second service as the hosted one, somebody signs in there and has a session", (t) =>
    travel(t, async (quillfern, desktop) => {
        const options = ["--port", "0", "--data", `${process.env.HOME}/hosted.sqlite`];
        const service = desktop.start("../../build/dev/service/quillfern-service", options);
        const hosted = (await service.said(/listens on (http\S+)\n/))[1];
        Object.assign(process.env, {
            QUILLFERN_API_BASE_URL: `${hosted}/functions/v1/quillfern-api`,
            QUILLFERN_WEBSITE_BASE_URL: hosted,
            SUPABASE_URL: hosted,
            SUPABASE_PUBLISHABLE_KEY: "hosted",
            QUILLFERN_GEMINI_URL: hosted, // the real one knows none of its tokens
        });
        await quillfern.start();
        await goThroughOnboarding(quillfern, await makeBrowser(hosted)); // only its pages lead back
        const status = (await quillfern.page("adaptive-bar-menu")).getByRole("status");
        await status.getByText("Live session active").waitFor();
        // For the desktop's menu. They are this user's, not those of whoever runs the tests.
        assert.match(readFileSync(`${process.env.HOME}/.config/quillfern/addresses`, "utf8"), /=hosted/);
    }),
);
