import type { ComponentChildren, JSX } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { text } from "../texts";
import { Icon, type IconName } from "./Marks";

type ButtonAttributes = Omit<JSX.ButtonHTMLAttributes<HTMLButtonElement>, "class" | "icon">;

interface ButtonProps extends ButtonAttributes {
    // Words of the theme: main, plain, ends, compact, wide, grow.
    look?: string;
    icon?: IconName;
}

export function Button({ look = "", icon, children, ...attributes }: ButtonProps) {
    return (
        <button type="button" class={`button ${look}`} {...attributes}>
            {icon && <Icon name={icon} />}
            {children}
        </button>
    );
}

interface ToolProps extends ButtonAttributes {
    icon: IconName;
    label: string;
    look?: string;
}

// A button that is only an icon.
export function Tool({ icon, label, look = "", ...attributes }: ToolProps) {
    return (
        <button
            type="button"
            class={`tool ${look}`}
            title={label}
            aria-label={label}
            {...attributes}
        >
            <Icon name={icon} />
        </button>
    );
}

interface RowProps extends ButtonAttributes {
    icon?: IconName;
    children: ComponentChildren;
}

// A row that leads somewhere.
export function Row({ icon, children, ...attributes }: RowProps) {
    return (
        <button type="button" class="row" {...attributes}>
            {icon && <Icon name={icon} />}
            <span class="grow">{children}</span>
            <Icon name="right" />
        </button>
    );
}

interface SegmentsProps<Value extends string> {
    label: string;
    // Tabs change what is shown below them; a choice changes a setting.
    kind: "tabs" | "choice";
    // Chips may need several lines.
    look?: "segments" | "chips";
    options: { value: Value; label: string; hasNews?: boolean }[];
    selected: Value | null;
    onSelect: (value: Value) => void;
}

// One tab stop; the arrow keys move within it.
export function Segments<Value extends string>(props: SegmentsProps<Value>) {
    const { label, kind, look = "segments", options, selected, onSelect } = props;
    const current = Math.max(
        0,
        options.findIndex(({ value }) => value === selected),
    );
    const steps: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

    const onKeyDown = (event: JSX.TargetedKeyboardEvent<HTMLDivElement>) => {
        const step = steps[event.key];
        if (!step) return;
        event.preventDefault();
        const next = (current + step + options.length) % options.length;
        (event.currentTarget.children[next] as HTMLElement).focus();
        onSelect(options[next]!.value);
    };

    return (
        <div
            class={look}
            role={kind === "tabs" ? "tablist" : "radiogroup"}
            aria-label={label}
            onKeyDown={onKeyDown}
        >
            {options.map((option, index) => {
                const isSelected = option.value === selected;
                const role =
                    kind === "tabs"
                        ? ({ role: "tab", "aria-selected": isSelected } as const)
                        : ({ role: "radio", "aria-checked": isSelected } as const);
                return (
                    <button
                        key={option.value}
                        type="button"
                        class={look === "chips" ? "chip" : undefined}
                        {...role}
                        tabIndex={index === current ? 0 : -1}
                        data-unread={option.hasNews || undefined}
                        onClick={() => onSelect(option.value)}
                    >
                        {option.label}
                        {option.hasNews && <span class="only-heard">{text("new")}</span>}
                    </button>
                );
            })}
        </div>
    );
}

interface SwitchProps {
    label: string;
    isOn: boolean;
    onChange: (isOn: boolean) => void;
}

export function Switch({ label, isOn, onChange }: SwitchProps) {
    return (
        <input
            type="checkbox"
            class="switch"
            aria-label={label}
            checked={isOn}
            onChange={(event) => onChange(event.currentTarget.checked)}
        />
    );
}

interface ComposerProps {
    // What the field is for; also shown while it is empty.
    label: string;
    value: string;
    onInput: (value: string) => void;
    onSend: () => void;
    // False while nothing can be sent. What was typed stays, and so does the focus.
    canSend?: boolean;
    // The field ends there.
    maxLength?: number;
    // A text that was pasted or dropped was longer than that.
    onTooLong?: () => void;
    // The field grows to a second line, then it scrolls.
    onLineCount?: (count: 1 | 2) => void;
    // Tools before the field.
    children?: ComponentChildren;
}

export function Composer(props: ComposerProps) {
    const { label, value, onInput, onSend, canSend = true, onLineCount, children } = props;
    const { maxLength = Infinity, onTooLong } = props;
    const field = useRef<HTMLTextAreaElement>(null);
    const lineCount = useRef<1 | 2>(1);
    const isSendable = canSend && value.trim() !== "";

    useLayoutEffect(() => {
        const area = field.current!;
        area.dataset.lines = "1";
        const count = value && area.scrollHeight > area.clientHeight + 8 ? 2 : 1;
        area.dataset.lines = String(count);
        if (count === lineCount.current) return;
        lineCount.current = count;
        onLineCount?.(count);
    }, [value]);

    const complainOfLength = (added: DataTransfer | null) => {
        const { selectionStart, selectionEnd, textLength } = field.current!;
        const words = added?.getData("text/plain") ?? "";
        const kept = textLength - (selectionEnd - selectionStart);
        if (kept + words.length > maxLength) onTooLong?.();
    };
    const send = (event: Event) => {
        event.preventDefault();
        if (!isSendable) return;
        // The button is about to be disabled.
        if (document.activeElement?.matches("[type=submit]")) field.current?.focus();
        onSend();
    };
    return (
        <form class="composer" onSubmit={send}>
            {children}
            <textarea
                ref={field}
                rows={1}
                name="words"
                aria-label={label}
                placeholder={label}
                value={value}
                maxLength={props.maxLength}
                onInput={(event) => onInput(event.currentTarget.value)}
                onPaste={({ clipboardData }) => complainOfLength(clipboardData)}
                onDrop={({ dataTransfer }) => complainOfLength(dataTransfer)}
                onKeyDown={(event) => {
                    // While an input method composes, Enter chooses a word.
                    if (event.key === "Enter" && !event.shiftKey && !event.isComposing) send(event);
                }}
            />
            <Tool
                icon="send"
                label={text("send")}
                look={isSendable ? "main" : ""}
                type="submit"
                disabled={!isSendable}
            />
        </form>
    );
}
