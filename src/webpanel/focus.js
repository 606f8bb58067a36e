// Tells when somebody wants to type into the page and when they have done so. Windows that leave
// the keyboard to others need to know.
let isTyping = false;
let lastKey = ""; // empty after a click
const report = (isWanted) => {
    isTyping = isWanted;
    postMessage({ type: "keyboard", payload: { isWanted } });
};
const isTextField = (element) =>
    element.matches("textarea, [contenteditable], input:not([type]), input[type=text]") ||
    element.matches("input[type=search], input[type=email], input[type=password]");

// Somebody has come by the Tab key. They pressed it in another window.
window.__quillfernHasKeyboard = () => {
    isTyping = true;
    lastKey = "Tab";
};

addEventListener("pointerdown", () => (lastKey = ""), true);
addEventListener("keydown", ({ key }) => (lastKey = key), true);
addEventListener("focusin", ({ target }) => {
    if (isTextField(target)) report(true);
    // Who goes on from the field by the Tab key still needs the keyboard.
    else if (isTyping && !target.matches(":focus-visible")) report(false);
});
addEventListener("focusout", ({ target, relatedTarget }) => {
    if (!isTyping || relatedTarget) return;
    // Who goes on to the next window, or has pressed a button that vanishes, does so, too.
    if (lastKey === "Tab" || (lastKey && !isTextField(target))) return;
    report(false);
});
addEventListener("keydown", (event) => {
    const isEscape = event.key === "Escape" && !event.isComposing && !event.defaultPrevented;
    if (isTyping && isEscape) report(false);
});
