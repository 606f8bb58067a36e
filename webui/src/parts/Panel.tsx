import type { ComponentChildren, JSX } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { text } from "../texts";
import { Tool } from "./Controls";
import { AskFirst } from "./Messages";

interface PanelProps {
    label: string;
    // "window": as large as the window has become, for a panel that reports its height or may be
    // too large for the screen.
    width: number | "window";
    height?: number | "window";
    class?: string;
    // For a panel without a head: it can be moved by everything that is no control.
    isHandle?: boolean;
    children?: ComponentChildren;
}

export function Panel({ label, width, height, class: extra, isHandle, children }: PanelProps) {
    return (
        <main
            class={extra ? `panel ${extra}` : "panel"}
            style={{ "--width": cssLength(width, "vw"), "--height": cssLength(height, "vh") }}
            aria-label={label}
            data-drag={isHandle}
        >
            {children}
        </main>
    );
}

function cssLength(length: PanelProps["height"], ofWindow: "vw" | "vh") {
    if (length === "window") return `calc(100${ofWindow} - 2 * var(--margin))`;
    return length ? `${length}px` : "auto";
}

interface HeadProps {
    title: string;
    // Where the page is one of several.
    onBack?: () => void;
    onClose: () => void;
    // Asked by the close button where something would be lost. Then the Escape key doesn't close.
    question?: string | false;
    // Tools between the title and the close button.
    children?: ComponentChildren;
}

// The panel's upper edge, by which it can be moved.
export function Head({ title, onBack, onClose, question, children }: HeadProps) {
    const heading = useTitleFocus(title);
    useLayoutEffect(() => {
        const onKeyDown = (event: KeyboardEvent) => {
            if (event.key !== "Escape" || event.isComposing || event.defaultPrevented) return;
            if (onBack) onBack();
            else if (!question) onClose();
        };
        addEventListener("keydown", onKeyDown);
        return () => removeEventListener("keydown", onKeyDown);
    });
    return (
        <header class="head" data-drag>
            {onBack && <Tool icon="left" label={text("back")} onClick={onBack} />}
            <h1 ref={heading} class="strong" tabIndex={-1}>
                {title}
            </h1>
            {children}
            <AskFirst
                key={question} // it goes when nothing would be lost any more
                question={question || ""}
                yes={text("delete")}
                onYes={onClose}
            >
                {(ask) => (
                    <Tool
                        icon="close"
                        label={text("close")}
                        onMouseDown={(event) => event.preventDefault()} // the field keeps the focus
                        onClick={question ? ask : onClose}
                    />
                )}
            </AskFirst>
        </header>
    );
}

// For the heading of a page that takes the place of another one: it gets the focus, so that a screen
// reader tells what is new and the keyboard begins here. The heading needs tabIndex={-1}.
export function useTitleFocus(title = "") {
    const heading = useRef<HTMLHeadingElement>(null);
    useLayoutEffect(() => heading.current?.focus(), [title]);
    return heading;
}

interface ScrollProps {
    label: string;
    class?: string;
    style?: JSX.CSSProperties;
    // Keeps the end in view while something is added, unless somebody has scrolled up.
    followsEnd?: boolean;
    // What it shows, where that may change. Another subject doesn't open where the last was left.
    subject?: string;
    children: ComponentChildren;
}

// Contents that may be longer than their place. The keyboard reaches it only when they are.
export function Scroll({ label, class: extra, style, followsEnd, subject, children }: ScrollProps) {
    const place = useRef<HTMLElement>(null);
    const isAtEnd = useRef(true);
    const [isLong, setIsLong] = useState(false);
    const [isScrolled, setIsScrolled] = useState(false);

    const look = () => {
        const { scrollHeight, clientHeight } = place.current!;
        setIsLong(scrollHeight > clientHeight + 1);
        if (followsEnd && isAtEnd.current) place.current!.scrollTop = scrollHeight;
        setIsScrolled(place.current!.scrollTop > 0);
    };
    useLayoutEffect(() => {
        place.current!.scrollTop = 0;
        isAtEnd.current = true;
    }, [subject, followsEnd]);
    useLayoutEffect(look);
    // The window follows its contents a moment later.
    useLayoutEffect(() => {
        const observer = new ResizeObserver(look);
        observer.observe(place.current!);
        return () => observer.disconnect();
    }, [followsEnd]);
    return (
        <section
            ref={place}
            class={extra ? `scroll ${extra}` : "scroll"}
            style={style}
            aria-label={label}
            data-follows-end={followsEnd}
            data-scrolled={isScrolled || undefined}
            tabIndex={isLong ? 0 : undefined}
            onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
                isAtEnd.current = scrollTop + clientHeight > scrollHeight - 8;
                setIsScrolled(scrollTop > 0);
            }}
        >
            {children}
        </section>
    );
}
