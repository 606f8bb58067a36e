const isField = (element: Element | null) => Boolean(element?.matches("textarea"));

// What somebody types on while no field has the focus goes into the bar's field, or into the next one.
// And a click on a button leaves the caret there, or the next Enter would press the button again.
export function followTyping(add: (letter: string) => void) {
    let isTyping = false; // a space behind a letter presses no button
    const onKey = (event: KeyboardEvent) => {
        const { altKey, ctrlKey, key, metaKey, type } = event;
        const target = event.target as Element;
        const isLetter = [...key].length === 1 && !altKey && !ctrlKey && !metaKey;
        if (type === "keydown") isTyping = isLetter && (key !== " " || isTyping || isField(target));
        if (!isTyping || isField(target) || target.closest("[role=menu]")) return;
        event.preventDefault();
        add(key);
        document.querySelector("textarea")?.focus();
    };
    const onMouseDown = (event: MouseEvent) => {
        const isButton = (event.target as Element).closest("button");
        if (isButton && isField(document.activeElement)) event.preventDefault();
    };
    addEventListener("keydown", onKey);
    addEventListener("keypress", onKey); // the field may have gone since
    addEventListener("mousedown", onMouseDown);
    return () => {
        removeEventListener("keydown", onKey);
        removeEventListener("keypress", onKey);
        removeEventListener("mousedown", onMouseDown);
    };
}
