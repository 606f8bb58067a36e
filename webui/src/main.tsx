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

// A panel has a fixed size: zoom, which the wheel does with Ctrl, would push a part of it out.
addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), { passive: false });

const Page = pages[new URLSearchParams(location.search).get("surface") ?? ""];
if (Page) {
    render(<Page />, document.getElementById("root")!);
    reportDragRegions();
    keepFocus();
}
