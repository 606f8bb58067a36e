// Tells when the page has been painted at a size, contents and all. Animation frames run ahead of
// that. So a mark that nobody sees goes with the contents, and the browser tells of its first
// picture once the window has it.
let giveUp = () => {};
window.__quillfernTellPainted = (number, width, height) => {
    giveUp();
    const isNear = (length, other) => Math.abs(length - other) <= 1; // on scaled screens
    const mark = document.createElement("span");
    mark.textContent = ".";
    mark.ariaHidden = "true";
    mark.style.cssText = "position: fixed; top: 0; left: 0; color: transparent";
    mark.setAttribute("elementtiming", `painted ${number}`);
    const observer = new PerformanceObserver((list) => {
        if (!list.getEntries().some(({ element }) => element === mark)) return;
        giveUp();
        window.webkit.messageHandlers.quillfern.postMessage({ type: "painted", payload: { number } });
    });
    observer.observe({ type: "element" });

    const put = () => {
        if (!isNear(innerWidth, width) || !isNear(innerHeight, height)) return;
        // What changed unseen isn't to fade now, such as the row that was below the pointer.
        for (const each of document.getAnimations()) if (each instanceof CSSTransition) each.finish();
        document.body.append(mark);
    };
    giveUp = () => {
        observer.disconnect();
        removeEventListener("resize", put);
        mark.remove();
    };
    addEventListener("resize", put);
    put();
};
