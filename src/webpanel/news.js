// Tells screen readers what is new in the page's live regions, which Qt doesn't. An alert is told at
// once, all else while somebody uses the page, and nothing of what they hear anyway.
const live = "[role=alert], [role=status], [role=log], [aria-live=polite]";
const changed = new Set();
let telling = 0;

const tell = () => {
    telling = 0;
    for (const element of changed) {
        const isAlert = element.matches("[role=alert]");
        const words = element.isConnected && element.innerText.replace(/\s+/g, " ").trim();
        if (words && (isAlert || document.hasFocus()))
            postMessage({ type: "news", payload: { words } });
    }
    changed.clear();
};
const add = (node) => {
    const element = node instanceof Element ? node : node.parentElement;
    const region = element?.closest(live);
    if (!region || region.closest("[data-spoken]")) return;
    const isLog = region.matches("[role=log]");
    const news = isLog ? element.closest("li") : region;
    if (news) changed.add(news);
    telling ||= setTimeout(tell, 300);
};
new MutationObserver((records) => {
    for (const { addedNodes, oldValue, target, type } of records) {
        // Preact writes an empty text anew each time.
        if (type === "characterData" && target.data !== oldValue) add(target);
        for (const node of addedNodes) {
            add(node);
            if (node instanceof Element) node.querySelectorAll("[role=alert]").forEach(add);
        }
    }
}).observe(document, { childList: true, characterDataOldValue: true, subtree: true });
