import type { ComponentChildren } from "preact";
import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { Button } from "./Controls";
import { Frond, Icon, type IconName } from "./Marks";

interface NoticeProps {
    icon?: IconName;
    isFailure?: boolean;
    children: ComponentChildren;
}

export function Notice({ icon = "alert", isFailure, children }: NoticeProps) {
    return (
        <div class={isFailure ? "notice failed" : "notice"} role={isFailure ? "alert" : "status"}>
            <Icon name={icon} />
            <div class="grow">{children}</div>
        </div>
    );
}

// Says what will be there, and offers the first step.
export function Empty({ title, children }: { title: string; children: ComponentChildren }) {
    return (
        <section class="empty">
            <Frond state="off" />
            <h2 class="title">{title}</h2>
            {children}
        </section>
    );
}

// Short news, gone after two seconds:
//
//     const [toast, say] = useToast();
export function useToast(): [ComponentChildren, (news: string) => void] {
    const [news, setNews] = useState<{ words: string } | null>(null);
    useEffect(() => {
        if (!news) return;
        const timer = setTimeout(() => setNews(null), 2000);
        return () => clearTimeout(timer);
    }, [news]);
    const toast = (
        <div class="toasts" role="status">
            {news && (
                <span class="toast">
                    <Icon name="check" />
                    {news.words}
                </span>
            )}
        </div>
    );
    return [toast, (words) => setNews({ words })];
}

interface QuestionProps {
    question: string;
    // What the button that does it says, and the one that keeps things as they are.
    yes: string;
    no: string;
    onYes: () => void;
    onNo: () => void;
}

// Asks in place before something is deleted. Escape is the safe answer, which has the focus.
export function Question({ question, yes, no, onYes, onNo }: QuestionProps) {
    const place = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => place.current?.querySelector<HTMLElement>(".plain")?.focus(), []);
    return (
        <div
            class="line"
            style={{ "--gap": "4px" }}
            role="alertdialog"
            aria-label={question}
            ref={place}
            onKeyDown={(event) => {
                if (event.key !== "Escape") return;
                event.stopPropagation();
                onNo();
            }}
        >
            <span>{question}</span>
            <Button look="compact ends" onClick={onYes}>
                {yes}
            </Button>
            <Button look="compact plain" onClick={onNo}>
                {no}
            </Button>
        </div>
    );
}
