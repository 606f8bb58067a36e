import type { ComponentType } from "preact";
import { render } from "preact";
import { reportDragRegions } from "./dragRegions";
import { keepFocus } from "./keptFocus";
import { AdaptiveBar } from "./pages/AdaptiveBar";
import { AdaptiveBarMenu } from "./pages/AdaptiveBarMenu";
import { Challenges } from "./pages/Challenges";
import { Companion } from "./pages/Companion";
import { History } from "./pages/History";
import { LiveGuide, LivePlan } from "./pages/LiveOverlays";
import { Onboarding } from "./pages/Onboarding";
import { Sample } from "./pages/Sample";
import { StartProject } from "./pages/StartProject";
import "./theme.css";

// One page for each surface that the application opens.
const pages: Record<string, ComponentType> = {
    "adaptive-bar": AdaptiveBar,
    "adaptive-bar-menu": AdaptiveBarMenu,
    challenge: Challenges,
    companion: Companion,
    history: History,
    "live-guide": LiveGuide,
    "live-plan": LivePlan,
    onboarding: Onboarding,
    sample: Sample,
    "start-project": StartProject,
};

// A browser's menu makes sense only where there is text to copy or change.
addEventListener("contextmenu", (event) => {
    const isEditable = event.target instanceof Element && event.target.closest("input, textarea");
    if (!isEditable && getSelection()?.isCollapsed !== false) event.preventDefault();
});

// The second click of a double click is meant for what the first one was. Another button may have
// come to that place of the screen since, also because the window has changed.
let first = { button: null as Element | null, x: 0, y: 0, time: -Infinity };
addEventListener(
    "click",
    (event) => {
        if (!event.detail) return; // by a key
        const { screenX: x, screenY: y, timeStamp: time } = event;
        const button = event.target instanceof Element ? event.target.closest("button, a") : null;
        const isSecond = time - first.time < 400 && Math.hypot(x - first.x, y - first.y) < 10;
        if (!isSecond) first = { button, x, y, time };
        if (button === first.button) return;
        event.preventDefault();
        event.stopImmediatePropagation();
    },
    { capture: true },
);

// A panel has a fixed size: zoom, which the wheel does with Ctrl, would push a part of it out.
addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), { passive: false });

const Page = pages[new URLSearchParams(location.search).get("surface") ?? ""];
if (Page) {
    render(<Page />, document.getElementById("root")!);
    reportDragRegions();
    keepFocus();
}
