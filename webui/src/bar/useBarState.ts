import { useLayoutEffect } from "preact/hooks";
import { post } from "../native";
import { type PageState, usePageState } from "../pageState";

// The latest state. The application may keep the page covered until it hears that it is drawn.
export function useBarState<State extends PageState>(messageType: string): State | null {
    const state = usePageState<State>(messageType);
    const version = state?.version;
    useLayoutEffect(() => {
        if (version !== undefined) void post("contentReady", { version });
    }, [version]);
    return state;
}
