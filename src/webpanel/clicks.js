// The page's part of StillPointer, which also gives `doubleClickTime` and `reach`: a control that
// has just come to lie below a pointer that stands still takes no click.
const controlAt = ({ x, y }) =>
    document.elementFromPoint(x, y)?.closest("button, a, input, label, summary, [role=option]");
// A button with other words is another button. What it merely holds may change all the time.
const wordsOf = (control) =>
    control?.ariaLabel ??
    Array.from(control?.childNodes ?? [], (node) => node.nodeValue ?? "").join("");
const distance = (one, other) =>
    Math.hypot(one.screenX - other.screenX, one.screenY - other.screenY);

let pointer = null; // where it was last, in the page and on the screen
let below = {};
let arrival = null; // of what lies below it, unless it has gone there itself
const arrive = () => (arrival = { ...pointer, time: performance.now() });

const look = ({ hasMoved }) => {
    const last = below;
    const control = pointer && controlAt(pointer);
    below = { control, words: wordsOf(control) };
    if (!hasMoved && control && (control !== last.control || below.words !== last.words)) arrive();
};
new MutationObserver(() => look({ hasMoved: false })).observe(document, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ["class", "style", "hidden", "open", "aria-label"],
});
addEventListener("resize", () => look({ hasMoved: false }));
addEventListener("scroll", () => look({ hasMoved: true }), true); // as good as a move

const follow = (place, unnoticed = 0) => {
    const hasMoved = !pointer || distance(place, pointer) > unnoticed;
    pointer = place;
    if (arrival && distance(place, arrival) >= reach) arrival = null;
    look({ hasMoved });
};
window.__quillfernPointerAt = follow; // also told when the window has moved below it
window.__quillfernComeIntoSight = (place) => {
    delete document.documentElement.dataset.unseen;
    follow(place);
    arrive();
};

const isEarly = (click) =>
    "unseen" in document.documentElement.dataset ||
    (arrival && click.timeStamp - arrival.time < doubleClickTime && distance(click, arrival) < reach);

let wasPressEarly = false;
const refuseIfEarly = (event) => {
    if (event.type === "click" && !event.detail) return; // by a key
    if (event.type === "pointerdown") {
        // It may have overtaken the news of where the pointer is, and is rounded in its own way.
        const { x, y, screenX, screenY } = event;
        follow({ x, y, screenX, screenY }, 1.5);
        wasPressEarly = isEarly(event);
    }
    if (!wasPressEarly && !isEarly(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
};
for (const type of ["pointerdown", "mousedown", "click"]) addEventListener(type, refuseIfEarly, true);

// For an overlay that has taken the press.
window.__quillfernClickAt = (place) => {
    if (!isEarly({ ...place, timeStamp: performance.now() })) controlAt(place)?.click();
};
