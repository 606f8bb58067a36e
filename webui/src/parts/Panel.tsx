import type { ComponentChildren } from "preact";
import { text } from "../texts";
import { Tool } from "./Controls";

interface PanelProps {
    label: string;
    width: number;
    height?: number;
    class?: string;
    children: ComponentChildren;
}

export function Panel({ label, width, height, class: extra, children }: PanelProps) {
    return (
        <main
            class={extra ? `panel ${extra}` : "panel"}
            style={{ "--width": `${width}px`, "--height": height ? `${height}px` : "auto" }}
            aria-label={label}
        >
            {children}
        </main>
    );
}

interface HeadProps {
    title: string;
    onClose: () => void;
    // Tools between the title and the close button.
    children?: ComponentChildren;
}

// The panel's upper edge, by which it can be moved.
export function Head({ title, onClose, children }: HeadProps) {
    return (
        <header class="head" data-drag>
            <h1 class="strong">{title}</h1>
            {children}
            <Tool icon="close" label={text("close")} onClick={onClose} />
        </header>
    );
}
