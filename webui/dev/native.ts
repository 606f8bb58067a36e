// Stands in for the application while a page is worked on in an ordinary browser.
// The address chooses what is shown: ?surface=adaptive-bar&state=plan&theme=dark&locale=zh-Hant-TW
// Without a surface it lists them all.

import type { Payload } from "../src/native";
import * as adaptiveBar from "./adaptiveBar";
import * as adaptiveBarMenu from "./adaptiveBarMenu";
import * as challenges from "./challenges";
import * as companion from "./companion";
import * as history from "./history";
import * as liveGuide from "./liveGuide";
import * as livePlan from "./livePlan";
import * as onboarding from "./onboarding";
import * as sample from "./sample";
import * as startProject from "./startProject";

// What a surface's file in this folder exports. `answer` returns undefined for unknown actions.
interface MadeUpSurface {
    // The first one is shown unless the address names another.
    states: Record<string, object>;
    answer: (type: string, payload: Payload) => Payload | Promise<Payload> | undefined;
    // Leads the page to where the state is seen, for pages that keep their own.
    play?: (state: string) => Promise<void>;
}

const surfaces: Record<string, MadeUpSurface> = {
    "adaptive-bar": adaptiveBar,
    "adaptive-bar-menu": adaptiveBarMenu,
    challenge: challenges,
    companion,
    history,
    "live-guide": liveGuide,
    "live-plan": livePlan,
    onboarding,
    sample,
    "start-project": startProject,
};

const address = new URLSearchParams(location.search);
const surface = surfaces[address.get("surface") ?? ""];

async function answer(type: string, payload: Payload): Promise<Payload> {
    console.log("→", type, payload);
    if (type === "dragRegions") return {};
    if (type === "ready" && surface)
        return {
            version: 1,
            appearanceMode: address.get("theme") === "dark" ? "vitesseDarkSoft" : "vitesseLightSoft",
            locale: address.get("locale") ?? "en",
            ...(surface.states[address.get("state") ?? ""] ?? Object.values(surface.states)[0]),
        };
    // The window would take this height.
    if (type === "resize")
        document.querySelector<HTMLElement>("main.panel")!.style.height = `${payload.height}px`;
    const value = await surface?.answer(type, payload);
    if (!value) throw new Error(`Unknown web panel action: ${type}`);
    return value;
}

window.webkit = {
    messageHandlers: {
        quillfern: { postMessage: ({ type, payload }) => answer(type, payload) },
    },
};

function list() {
    for (const [name, { states }] of Object.entries(surfaces)) {
        for (const state of Object.keys(states)) {
            const link = document.createElement("a");
            link.href = `?surface=${name}&state=${state}`;
            link.textContent = `${name}: ${state}`;
            document.body.append(link, document.createElement("br"));
        }
    }
}
if (!address.has("surface")) addEventListener("load", list);

const play = surface?.play;
addEventListener("load", async () => {
    await new Promise((resolve) => setTimeout(resolve));
    await play?.(address.get("state") ?? "");
    document.documentElement.dataset.state = "shown";
});

// The development server tells when a file has changed.
new EventSource("/esbuild").addEventListener("change", () => location.reload());
