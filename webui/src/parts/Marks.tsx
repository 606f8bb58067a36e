import type { JSX } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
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

// An animation that runs keeps the browser at 60 frames a second, also while its picture stays the
// same. So the leaflets' are paused, and all are set to the same time, step by step.
function useSteps(state: FrondState) {
    const mark = useRef<SVGSVGElement>(null);
    useLayoutEffect(() => {
        if (state === "live" || !liveStates.includes(state)) return;
        const step = 240; // milliseconds
        let timer = 0;
        const moveOn = () => {
            const time = Math.round(performance.now() / step) * step;
            for (const leaflets of mark.current!.getAnimations({ subtree: true }))
                leaflets.currentTime = time;
            timer = setTimeout(moveOn, time + step - performance.now());
        };
        moveOn();
        return () => clearTimeout(timer);
    }, [state]);
    return mark;
}

// `size` in pixels, where it is not the usual 24.
export function Frond({ state, size }: { state: FrondState; size?: number }) {
    const mark = useSteps(state);
    const style: JSX.CSSProperties | undefined = size ? { width: size, height: size } : undefined;
    return (
        <svg
            ref={mark}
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
