// Puts a text on the clipboard. Only a click or a key may do that.
export function copy(words: string) {
    const put = (event: ClipboardEvent) => {
        event.clipboardData!.setData("text/plain", words);
        event.preventDefault();
        event.stopImmediatePropagation();
    };
    addEventListener("copy", put, { capture: true });
    document.execCommand("copy");
    removeEventListener("copy", put, { capture: true });
}
