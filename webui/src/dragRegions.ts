import { post } from "./native";

const controls = "button, input, textarea, select, a";
// The small bar is also held by its words: a click on them still counts. And what can't be seen is
// no hole.
const heldAnyway = ".small-bar > button.grow, .only-focused:not(:focus-visible)";

// Tells the application where the page may be grabbed to move its window: the elements marked with
// data-drag, without the controls in them.
export function reportDragRegions() {
    let reported = "";
    let frame = 0;

    const report = () => {
        frame = 0;
        const regions = {
            drag: rectangles("[data-drag]"),
            noDrag: rectangles(`[data-drag] :is(${controls}):not(${heldAnyway})`),
        };
        const text = JSON.stringify(regions);
        if (text === reported) return;
        reported = text;
        void post("dragRegions", regions);
    };
    const schedule = () => (frame ||= requestAnimationFrame(report));

    // Not all attributes: native hover changes one at every move of the pointer.
    new MutationObserver(schedule).observe(document.documentElement, {
        subtree: true,
        childList: true,
        characterData: true,
        attributeFilter: ["class", "style", "hidden", "data-drag", "data-opaque"],
    });
    new ResizeObserver(schedule).observe(document.body);
    for (const type of ["focusin", "focusout"]) addEventListener(type, schedule);
    schedule();
}

function rectangles(selector: string) {
    return Array.from(document.querySelectorAll(selector), (element) => {
        const { x, y, width, height } = element.getBoundingClientRect();
        return { x, y, width, height };
    });
}
