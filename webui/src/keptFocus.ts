// A new state may take away the element that has the focus: the button that was pressed, or a
// question that is answered. Then the focus goes to the element of the same name, else to the one
// that had it before, else to the panel, so that the keyboard never starts again at the page's top.
export function keepFocus() {
    const trail: { element: HTMLElement; name: string }[] = [];
    const isFocusLost = () => !document.activeElement || document.activeElement === document.body;

    const restore = () => {
        const last = trail.at(-1);
        if (!last || !isFocusLost() || isUsable(last.element)) return;
        // A field takes the keyboard from the window below: only back from where somebody was typing.
        const mayType = document.hasFocus() && last.element.matches(`${field}, [data-safe]`);
        const candidates = Array.from(document.querySelectorAll<HTMLElement>(focusable));
        for (const { element, name } of trail.splice(0).reverse()) {
            const heir = isUsable(element)
                ? element
                : candidates.find((candidate) => nameOf(candidate) === name);
            if (!heir || (heir.matches(field) && !mayType)) continue;
            heir.focus({ preventScroll: true });
            return;
        }
        const panel = document.querySelector<HTMLElement>("main");
        if (panel) panel.tabIndex = -1;
        panel?.focus({ preventScroll: true });
    };

    addEventListener("focusin", ({ target }) => {
        if (!(target instanceof HTMLElement)) return;
        trail.push({ element: target, name: nameOf(target) });
        if (trail.length > 8) trail.shift();
    });
    addEventListener("focusout", ({ target }) =>
        queueMicrotask(() => {
            if (!(target instanceof HTMLElement) || !isFocusLost()) return;
            if (isUsable(target)) trail.length = 0; // left on purpose
            else restore();
        }),
    );
    new MutationObserver(restore).observe(document.documentElement, {
        subtree: true,
        childList: true,
    });
}

const field = "input, textarea";
const focusable = ":is(button, input, textarea, select, a[href], [tabindex]):not(:disabled)";

const isUsable = (element: HTMLElement) => element.isConnected && !element.matches(":disabled");

const nameOf = (element: HTMLElement) =>
    [element.tagName, element.getAttribute("name") ?? element.ariaLabel ?? element.textContent].join();
