import { useLayoutEffect, useState } from "preact/hooks";
import { onMessage, post } from "./native";
import { type Locale, setLocale } from "./texts";

// What every surface's state carries.
export interface PageState {
    version?: number;
    appearanceMode: "vitesseLightSoft" | "vitesseDarkSoft";
    locale?: Locale;
}

// The surface's latest state: the answer to "ready" first, then each message of the given type.
// Null until the first one has arrived. `staleMessage` is a message after which the page's own copy
// no longer holds and is asked for again.
export function usePageState<State extends PageState>(
    messageType: string,
    staleMessage?: string,
): State | null {
    const [state, setState] = useState<State | null>(null);
    // Not useEffect, which waits for a frame that a hidden window never draws.
    useLayoutEffect(() => {
        let latest = 0;
        const take = (next: State) => {
            if (next.version !== undefined && next.version < latest) return;
            latest = next.version ?? latest;
            const isDark = next.appearanceMode === "vitesseDarkSoft";
            document.documentElement.dataset.theme = isDark ? "dark" : "light";
            if (next.locale) setLocale(next.locale);
            setState((last) => ({ ...last, ...next }));
        };
        const ask = () => void post<State>("ready").then(take);
        const stops = [onMessage(messageType, take)];
        if (staleMessage) stops.push(onMessage(staleMessage, ask));
        ask();
        return () => stops.forEach((stop) => stop());
    }, [messageType, staleMessage]);
    // The application may hide the page's contents until they are up to date.
    useLayoutEffect(() => {
        if (state?.version === undefined) return;
        const isAwaited = "waiting" in document.documentElement.dataset;
        if (isAwaited) void post("contentReady", { version: state.version });
    }, [state?.version]);
    return state;
}
