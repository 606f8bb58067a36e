import { useLayoutEffect } from "preact/hooks";
import { post } from "../native";

const isField = (element: Element | null) => Boolean(element?.matches("textarea"));

// What somebody types on while no field has the focus goes into the bar's field, or into the next one.
export function useTypingOn(add: (letter: string) => void) {
    useLayoutEffect(() => {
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
        // Where there is nothing to select, a click leaves the caret in the field. Else the next Enter
        // would press the button again, or do nothing. A button gets no focus by it: the keyboard may
        // be elsewhere.
        const onMouseDown = (event: MouseEvent) => {
            const target = event.target as Element;
            const isSelectable = target.closest(".reading, textarea");
            const leavesFocus = target.closest("button") || isField(document.activeElement);
            if (!isSelectable && leavesFocus) event.preventDefault();
            // Words that still stand selected would be dragged away, not selected once more.
            const isNew = event.button === 0 && !event.shiftKey && !isField(document.activeElement);
            if (isNew) getSelection()?.removeAllRanges();
        };
        // Who puts the field away by a click goes on in the window behind.
        const onClick = ({ detail: clicks, target }: MouseEvent) => {
            const leaves = (target as Element).closest("[data-leaves]");
            if (clicks && leaves) void post("keyboard", { isWanted: false });
        };
        addEventListener("keydown", onKey);
        addEventListener("keypress", onKey); // the field may have gone since
        addEventListener("mousedown", onMouseDown);
        addEventListener("click", onClick, true);
        return () => {
            removeEventListener("keydown", onKey);
            removeEventListener("keypress", onKey);
            removeEventListener("mousedown", onMouseDown);
            removeEventListener("click", onClick, true);
        };
    }, []);
}
