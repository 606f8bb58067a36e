import { test } from "node:test";
import { makeBrowser } from "./Browser.mjs";
import {
    darken,
    endSession,
    findSession,
    getPlanDone,
    goThroughOnboarding,
    planProject,
    startChallengeOnWebsite,
} from "./deeds.mjs";
import { chooserByKeys } from "./keys.mjs";
import { putMouseAway } from "./Pages.mjs";
import { travel } from "./Quillfern.mjs";

test("Somebody without a mouse goes the whole way, and sees where the keyboard is", (t) =>
    travel(t, async (quillfern) => {
        quillfern.hasTray = false;
        putMouseAway(chooserByKeys(quillfern));
        await quillfern.start();
        const browser = await makeBrowser(quillfern.address);
        await goThroughOnboarding(quillfern, browser);
        await getPlanDone(quillfern);
        await endSession(quillfern, "Set up Claude Code");
        await findSession(quillfern, "Set up Claude Code");
        await planProject(quillfern);
        await startChallengeOnWebsite(quillfern, browser);
        await endSession(quillfern, "Launch vibe-coded SaaS");
        await darken(quillfern);
        await quillfern.quit();
    }),
);
