import { useLayoutEffect, useRef } from "preact/hooks";
import { post } from "./native";

// Tells the application how high the panel would like to be, so that the contents of its `scroll`
// need no scrolling. In pixels, without the window's rim.
export function useWantedHeight(tallest: number) {
    const reported = useRef(0);
    const report = () => {
        const panel = document.querySelector<HTMLElement>("main.panel");
        const place = panel?.querySelector<HTMLElement>(".scroll");
        if (!panel || !place) return;
        const contents = document.createRange();
        contents.selectNodeContents(place);
        const { paddingTop, paddingBottom } = getComputedStyle(place);
        const wanted =
            panel.offsetHeight -
            place.clientHeight +
            contents.getBoundingClientRect().height +
            parseFloat(paddingTop) +
            parseFloat(paddingBottom);
        const height = Math.ceil(Math.min(wanted, tallest, screen.availHeight));
        if (height === reported.current) return;
        reported.current = height;
        void post("resize", { height });
    };
    useLayoutEffect(report);
    // What opens and closes within a part of the page.
    useLayoutEffect(() => {
        const observer = new MutationObserver(report);
        observer.observe(document.documentElement, {
            subtree: true,
            childList: true,
            attributeFilter: ["open", "lang"],
        });
        return () => observer.disconnect();
    }, []);
}
