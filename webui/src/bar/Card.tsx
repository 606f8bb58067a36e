import { post } from "../native";
import { Button, Tool } from "../parts/Controls";
import { Icon } from "../parts/Marks";
import { hostOf, isWebAddress, Linked, WebLink } from "../parts/WebLink";
import { text } from "../texts";
import type { BarState, Content } from "./state";

export type CardContent = Pick<
    Content,
    "titleText" | "bodyText" | "copyableTitleText" | "copyableText" | "linkURL" | "linkTitleText"
> &
    Partial<Pick<Content, "answerDetailText" | "canReturnToPlan">>;

interface CardProps {
    content: CardContent;
    onCopy: (words: string) => void;
}

// What the model has put on the bar. All of it is plain text.
export function Card({ content, onCopy }: CardProps) {
    const { copyableText, copyableTitleText } = content;
    return (
        <>
            {content.titleText && (
                <h1 class="title reading" aria-live="polite">
                    {content.titleText}
                </h1>
            )}
            {content.bodyText && <p class="reading">{content.bodyText}</p>}
            {content.answerDetailText && <Detail words={content.answerDetailText} />}
            {copyableText && (
                <div class="stack tight">
                    {copyableTitleText && <h2 class="small">{copyableTitleText}</h2>}
                    <div class="code">
                        <span class="reading">{copyableText}</span>
                        <Tool icon="copy" label={text("copy")} onClick={() => onCopy(copyableText)} />
                    </div>
                </div>
            )}
            <CardLink url={content.linkURL} title={content.linkTitleText} onCopy={onCopy} />
            {content.canReturnToPlan && <ReturnToPlan />}
        </>
    );
}

// The long form of an answer, with its sources.
export function Detail({ words }: { words: string }) {
    return (
        <p class="sheet small reading">
            <Linked words={words} />
        </p>
    );
}

interface CardLinkProps {
    url: string | null;
    title: string | null;
    onCopy: (words: string) => void;
}

function CardLink({ url, title, onCopy }: CardLinkProps) {
    if (!url || !isWebAddress(url)) {
        // Such an address is to be read. Behind its "?" a mail has all its text.
        const words = [title, url?.split("?")[0]].filter(Boolean).join(" ");
        return words ? <p class="small reading">{words}</p> : null;
    }
    const host = hostOf(url);
    return (
        <div class="line">
            <WebLink url={url} class="line small link">
                <Icon name="open" />
                <span class="one-line">{title || url}</span>
            </WebLink>
            {host !== title && <span class="small">{host}</span>}
            <Tool icon="copy" label={text("copy")} onClick={() => onCopy(url)} />
        </div>
    );
}

export function ReturnToPlan() {
    return (
        <Button look="plain compact" icon="project" onClick={() => post("returnToPlan")}>
            {text("bar.backToPlan")}
        </Button>
    );
}

// The chip that was pressed stands where the chips were, until it is answered.
export function Chips({ state }: { state: BarState }) {
    const { pendingQuickActionLabelText: pending, quickActions } = state;
    if (pending)
        return (
            <div class="chips" role="status">
                <span class="chip chosen">{pending}</span>
            </div>
        );
    if (!quickActions.length) return null;
    return (
        <div class="chips">
            {quickActions.map(({ id, labelText }) => (
                <button
                    key={id}
                    type="button"
                    class="chip"
                    onClick={() => post("performQuickAction", { id })}
                >
                    {labelText}
                </button>
            ))}
        </div>
    );
}
