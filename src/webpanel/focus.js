// Tells when somebody wants to type into the page and when they have done so. Windows that leave
// the keyboard to others need to know.
let isTyping = false;
const report = (isWanted) => {
    isTyping = isWanted;
    postMessage({ type: "keyboard", payload: { isWanted } });
};
const isTextField = (element) =>
    element.matches("textarea, [contenteditable], input:not([type]), input[type=text]") ||
    element.matches("input[type=search], input[type=email], input[type=password]");

addEventListener("focusin", ({ target }) => {
    if (isTextField(target)) report(true);
    // Who goes on from the field by the Tab key still needs the keyboard.
    else if (isTyping && !target.matches(":focus-visible")) report(false);
});
addEventListener("focusout", ({ relatedTarget }) => {
    if (isTyping && !relatedTarget) report(false);
});
addEventListener("keydown", (event) => {
    const isEscape = event.key === "Escape" && !event.isComposing && !event.defaultPrevented;
    if (isTyping && isEscape) report(false);
});
