import type { ComponentChildren, RefObject } from "preact";
import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { text } from "../texts";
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

interface EmptyProps {
    title: string;
    words: ComponentChildren;
    isFailure?: boolean;
    // Buttons
    children?: ComponentChildren;
}

// In place of contents: says what will be there, or why it isn't, and offers the first step.
export function Empty({ title, words, isFailure, children }: EmptyProps) {
    return (
        <section class="empty" role={isFailure ? "alert" : undefined}>
            <Frond state={isFailure ? "failed" : "off"} />
            <div class="stack" style={{ "--gap": "4px" }}>
                <h2 class="title">{title}</h2>
                <p class="reading">{words}</p>
            </div>
            {children && <div class="actions">{children}</div>}
        </section>
    );
}

// Short news, gone after two seconds:
//
//     const [toast, say] = useToast();
//
// With another icon where something wasn't done.
export function useToast(): [ComponentChildren, (news: string, icon?: IconName) => void] {
    const [news, setNews] = useState<{ words: string; icon: IconName } | null>(null);
    useEffect(() => {
        if (!news) return;
        const timer = setTimeout(() => setNews(null), 2000);
        return () => clearTimeout(timer);
    }, [news]);
    const toast = (
        <div class="toasts" role="status">
            {news && (
                <span class="toast">
                    <Icon name={news.icon} />
                    {news.words}
                </span>
            )}
        </div>
    );
    return [toast, (words, icon = "check") => setNews({ words, icon })];
}

// What an element needs to be a question: the answer marked with data-safe, which keeps things as
// they are, gets the focus, and Escape gives it.
export function useQuestion(question: string, onSafe: () => void) {
    const place = useRef<HTMLElement>(null);
    useLayoutEffect(() => place.current?.querySelector<HTMLElement>("[data-safe]")?.focus(), []);
    return {
        ref: place as RefObject<never>,
        role: "alertdialog",
        "aria-label": question,
        onKeyDown: (event: KeyboardEvent) => {
            if (event.key !== "Escape") return;
            event.preventDefault();
            onSafe();
        },
    } as const;
}

interface QuestionProps {
    question: string;
    // What the button that does it says, and the one that keeps things as they are.
    yes: string;
    no: string;
    onYes: () => void;
    onNo: () => void;
}

// Asks in place before something is deleted.
export function Question({ question, yes, no, onYes, onNo }: QuestionProps) {
    return (
        <div class="line" style={{ "--gap": "4px" }} {...useQuestion(question, onNo)}>
            <span style={{ overflowWrap: "anywhere" }}>{question}</span>
            <Button look="compact ends" onClick={onYes}>
                {yes}
            </Button>
            <Button look="compact plain" data-safe onClick={onNo}>
                {no}
            </Button>
        </div>
    );
}

interface AskFirstProps extends Omit<QuestionProps, "no" | "onNo"> {
    // What stands there until somebody wants it done, and calls `ask`.
    children: (ask: () => void) => ComponentChildren;
}

// Something that cannot be undone, and the question that takes its place.
export function AskFirst({ children, onYes, ...question }: AskFirstProps) {
    const [isAsking, setIsAsking] = useState(false);
    const stop = () => setIsAsking(false);
    if (!isAsking) return <>{children(() => setIsAsking(true))}</>;
    return (
        <Question
            {...question}
            no={text("keep")}
            onNo={stop}
            onYes={() => {
                stop();
                onYes();
            }}
        />
    );
}

interface LogProps {
    label: string;
    // The user hears it.
    isSpoken?: boolean;
    children: ComponentChildren;
}

// A conversation, whose new turns are read out.
export function Log({ label, isSpoken, children }: LogProps) {
    return (
        <div role="log" aria-label={label} data-spoken={isSpoken}>
            <ol class="stack said-list">{children}</ol>
        </div>
    );
}

interface SaidProps {
    who: string;
    isMine: boolean;
    children: ComponentChildren;
}

// One turn of a conversation, in a list.
export function Said({ who, isMine, children }: SaidProps) {
    return (
        <li class={isMine ? "said mine" : "said"}>
            <span class="who">{who}</span>
            <p class="reading">{children}</p>
        </li>
    );
}
