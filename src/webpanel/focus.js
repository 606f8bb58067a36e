// Tells when somebody wants the keyboard for this page, and when they have done with it. Windows that
// leave it to others need to know. Who types has it until Escape or a click into another window,
// whatever the page shows meanwhile, unless the page says that they are done. Who has just selected
// words has it until they are copied, or a click selects none.
let isTyping = false;
const report = (isWanted) => postMessage({ type: "keyboard", payload: { isWanted } });
const isTextField = (element) =>
    element.matches("textarea, [contenteditable], input:not([type]), input[type=text]") ||
    element.matches("input[type=search], input[type=email], input[type=password]");

// Somebody has come by the Tab key.
window.__quillfernHasKeyboard = () => (isTyping = true);

// Who types has the keyboard already. It may just have gone to a question for a password, and the
// page passes the focus on to another field before it knows.
addEventListener("focusin", ({ target }) => {
    if (!isTyping && isTextField(target)) report((isTyping = true));
});
addEventListener("blur", ({ target }) => {
    if (target === window) isTyping = isCopied = isControlHeld = false;
}, true);
addEventListener("keydown", (event) => {
    if (event.key === "Escape" && !event.isComposing && !event.defaultPrevented) report(false);
});

let areWordsSelected = false;
const followSelection = () => {
    const wereSelected = areWordsSelected;
    areWordsSelected = String(getSelection()) !== "";
    if (!isTyping && (areWordsSelected || wereSelected)) report(areWordsSelected);
};
// Not with each change of the selection, for a drag begins by dropping the last one.
addEventListener("pointerup", ({ button }) => button === 0 && followSelection(), true);
// For a click on the window beside this one.
window.__quillfernDeselect = () => {
    if (isTyping) return;
    getSelection().removeAllRanges();
    followSelection();
};

let isCopied = false;
let isControlHeld = false;
// Not before Control is released: another C would end the program in a terminal behind.
const endCopying = ({ type, key, ctrlKey }) => {
    if (type === "copy") isCopied = true;
    else isControlHeld = ctrlKey && !(type === "keyup" && key === "Control");
    if (!isCopied || isControlHeld) return;
    isCopied = false;
    if (!isTyping) report(false);
};
for (const type of ["copy", "keydown", "keyup"]) addEventListener(type, endCopying, true);
