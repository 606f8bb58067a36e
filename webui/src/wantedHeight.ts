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
        // Not a range, which would count what a list in there has scrolled out of sight.
        const parts = Array.from(place.children, (part) => part.getBoundingClientRect()).filter(
            ({ height }) => height > 0,
        );
        const top = Math.min(...parts.map((part) => part.top));
        const contents = Math.max(0, ...parts.map(({ bottom }) => bottom - top));
        const { paddingTop, paddingBottom } = getComputedStyle(place);
        const wanted =
            panel.offsetHeight -
            place.clientHeight +
            contents +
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
