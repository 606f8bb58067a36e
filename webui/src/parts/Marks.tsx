import type { JSX } from "preact";
import { frond, icons } from "./icons";

export type IconName = keyof typeof icons;

export function Icon({ name }: { name: IconName }) {
    return (
        <svg
            class="icon"
            viewBox="0 0 20 20"
            aria-hidden="true"
            dangerouslySetInnerHTML={{ __html: icons[name] }}
        />
    );
}

export type FrondState =
    | "ready"
    | "off"
    | "live"
    | "listening"
    | "thinking"
    | "speaking"
    | "paused"
    | "failed";

const liveStates: FrondState[] = ["live", "listening", "thinking", "speaking"];

// `size` in pixels, where it is not the usual 24.
export function Frond({ state, size }: { state: FrondState; size?: number }) {
    const style: JSX.CSSProperties | undefined = size ? { width: size, height: size } : undefined;
    return (
        <svg
            class="frond"
            data-state={state}
            viewBox="0 0 24 24"
            style={style}
            aria-hidden="true"
            dangerouslySetInnerHTML={{ __html: liveStates.includes(state) ? frond.live : frond.rest }}
        />
    );
}

// One of the page's own texts, in which **two stars** mark what is set in semibold.
export function Marked({ words }: { words: string }) {
    return <>{words.split("**").map((part, index) => (index % 2 ? <b key={index}>{part}</b> : part))}</>;
}
