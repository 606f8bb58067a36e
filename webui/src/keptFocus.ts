// A new state may take away the element that has the focus. Then the focus goes to the one that has
// its name now. After a question, a menu or a form it goes to the one that had it before. Else it stays
// at the place, so that the Tab key goes on from there and another Enter does nothing.
export function keepFocus() {
    const trail: { element: HTMLElement; name: string; places: HTMLElement[] }[] = [];
    let isTyping = false; // a click on the bar gives the page the focus, but no keyboard
    const isFocusLost = () => !document.activeElement || document.activeElement === document.body;

    const restore = () => {
        const last = trail.at(-1);
        if (!last || !isFocusLost() || isUsable(last.element)) return;
        // A field takes the keyboard from the window below: only back from where somebody was typing.
        const mayType = isTyping && last.element.matches(`${field}, [data-safe]`);
        const candidates = Array.from(document.querySelectorAll<HTMLElement>(focusable));
        const leadsBack = last.places.some((each) => !each.isConnected && each.matches(passing));
        for (const { element, name } of trail.splice(leadsBack ? 0 : -1).reverse()) {
            const heir = isUsable(element)
                ? element
                : candidates.find((candidate) => nameOf(candidate) === name);
            if (!heir || (heir.matches(field) && !mayType)) continue;
            heir.focus({ preventScroll: true });
            return;
        }
        const place =
            last.places.find(({ isConnected }) => isConnected) ??
            document.querySelector<HTMLElement>("main");
        if (!place) return;
        place.tabIndex = -1;
        place.dataset.place = "";
        place.focus({ preventScroll: true });
    };

    addEventListener("focusin", ({ target }) => {
        if (!(target instanceof HTMLElement)) return;
        isTyping ||= target.matches(field);
        trail.push({ element: target, name: nameOf(target), places: placesOf(target) });
        if (trail.length > 8) trail.shift();
    });
    addEventListener("blur", () => (isTyping = false));
    addEventListener("focusout", ({ target, relatedTarget }) =>
        queueMicrotask(() => {
            if (relatedTarget || !(target instanceof HTMLElement) || !isFocusLost()) return;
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
const passing = "form, [role=alertdialog], [role=menu]";
const focusable = ":is(button, input, textarea, select, a[href], [tabindex]):not(:disabled)";

const isUsable = (element: HTMLElement) => element.isConnected && !element.matches(":disabled");

// From the innermost one to the panel.
function placesOf(element: HTMLElement): HTMLElement[] {
    const place = element.parentElement;
    return place?.closest("main") ? [place, ...placesOf(place)] : [];
}

const nameOf = (element: HTMLElement) =>
    [element.tagName, element.getAttribute("name") ?? element.ariaLabel ?? element.textContent].join();
