// Tells when somebody wants the keyboard for this page, and when they have done with it. Windows that
// leave it to others need to know. Who types has it until Escape or a click into another window,
// whatever the page shows meanwhile, unless the page says that they are done. Who has just selected
// words has it until they are copied.
let isTyping = false;
const report = (isWanted) => postMessage({ type: "keyboard", payload: { isWanted } });
const isTextField = (element) =>
    element.matches("textarea, [contenteditable], input:not([type]), input[type=text]") ||
    element.matches("input[type=search], input[type=email], input[type=password]");

// Somebody has come by the Tab key.
window.__quillfernHasKeyboard = () => (isTyping = true);

addEventListener("focusin", ({ target }) => {
    if (isTextField(target)) report((isTyping = true));
});
addEventListener("blur", ({ target }) => (isTyping &&= target !== window), true);
addEventListener("keydown", (event) => {
    if (event.key === "Escape" && !event.isComposing && !event.defaultPrevented) report(false);
});

let isCopied = false;
let isControlHeld = false;
addEventListener("pointerup", ({ button }) => {
    if (button === 0 && !isTyping && String(getSelection())) report(true);
}, true);
// Not before Control is released: another C would end the program in a terminal behind.
const endCopying = ({ type, key }) => {
    if (type === "copy") isCopied = !isTyping;
    if (key === "Control") isControlHeld = type === "keydown";
    if (isCopied && !isControlHeld) report((isCopied = false));
};
for (const type of ["copy", "keydown", "keyup"]) addEventListener(type, endCopying, true);
