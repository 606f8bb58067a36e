import type { ComponentChildren } from "preact";
import { post } from "../native";
import { Button } from "../parts/Controls";
import { Frond, type FrondState, Marked } from "../parts/Marks";
import { useQuestion } from "../parts/Messages";
import { Panel, Scroll } from "../parts/Panel";
import { Span } from "../parts/Plan";
import type { SessionSummary } from "../parts/states";
import { SummaryPoints } from "../parts/SummaryPoints";
import { numberOf, text } from "../texts";
import type { BarState } from "./state";

// The session is about to end, or has ended: the whole bar is about that.
export function SessionEnd({ state, onCopy }: { state: BarState; onCopy: (words: string) => void }) {
    const { layout, liveStatus, overlay, session } = state;
    const isLost = liveStatus.isConnectionLost;
    const contents = () => {
        switch (overlay) {
            case "sessionEndConfirm":
                return <EndQuestion canDiscard={session.canDiscardWithoutSummary} />;
            case "idleWarning":
                return <IdleQuestion seconds={session.idleWarningRemainingSeconds ?? 0} />;
            case "summary":
                return (
                    session.summary && (
                        <Summary summary={session.summary} isLost={isLost} onCopy={onCopy} />
                    )
                );
            case "summaryProgress":
                return (
                    <section class="topic stack middle" role="status">
                        <Frond state="thinking" />
                        <h1 class="title">{text(isLost ? "bar.lost" : "bar.summary.writing")}</h1>
                        <p class="small">{text(isLost ? "bar.lost.wait" : "bar.summary.wait")}</p>
                    </section>
                );
            case "summaryFailure":
                return <SummaryFailure message={session.summaryErrorMessage} />;
            case null:
                return null;
        }
    };
    return (
        <Panel label={text("bar.label")} {...layout} class="bar" isHandle>
            {contents()}
        </Panel>
    );
}

interface AskProps {
    frond: FrondState;
    title: string;
    onSafe: () => void;
    children: ComponentChildren;
}

function Ask({ frond, title, onSafe, children }: AskProps) {
    return (
        <section class="topic stack grow question" {...useQuestion(title, onSafe)}>
            <Frond state={frond} />
            <h1 class="title">{title}</h1>
            {children}
        </section>
    );
}

function EndQuestion({ canDiscard }: { canDiscard: boolean }) {
    const keep = () => post("cancelEndConfirm");
    return (
        <Ask frond="paused" title={text("bar.end.title")} onSafe={keep}>
            <p>{text("bar.end.words")}</p>
            <div class="actions last">
                <Button look="main" data-leaves onClick={() => post("summarizeAndEnd")}>
                    {text("bar.end.summarize")}
                </Button>
                {canDiscard && (
                    <Button look="ends" data-leaves onClick={() => post("discardWithoutSummary")}>
                        {text("bar.end.discard")}
                    </Button>
                )}
                <span class="grow" />
                <Button look="plain" data-safe onClick={keep}>
                    {text("bar.keepGoing")}
                </Button>
            </div>
        </Ask>
    );
}

const idleWarningSeconds = 30;

function IdleQuestion({ seconds }: { seconds: number }) {
    const keep = () => post("keepRunning");
    return (
        <Ask frond="paused" title={text("bar.idle.title")} onSafe={keep}>
            <p>
                <Marked words={text("bar.idle.words", { time: numberOf(seconds, "second") })} />
            </p>
            <Span
                label={text("bar.idle.title")}
                value={Math.min(100, Math.round((100 * seconds) / idleWarningSeconds))}
            />
            <div class="actions last">
                <Button look="main" data-safe onClick={keep}>
                    {text("bar.keepGoing")}
                </Button>
                <Button look="plain" data-leaves onClick={() => post("endFromIdle")}>
                    {text("bar.idle.end")}
                </Button>
            </div>
        </Ask>
    );
}

const close = () => post("dismissSummary");

function SummaryFailure({ message }: { message: string | null }) {
    return (
        <section class="topic stack grow question" role="alert">
            <Frond state="failed" />
            <h1 class="title">{text("bar.summary.failed")}</h1>
            <p class="reading">{message}</p>
            <div class="actions last">
                <Button data-leaves onClick={close}>{text("close")}</Button>
            </div>
        </section>
    );
}

interface SummaryProps {
    summary: SessionSummary;
    // The connection was: the session can go on.
    isLost: boolean;
    onCopy: (words: string) => void;
}

function Summary({ summary, isLost, onCopy }: SummaryProps) {
    return (
        <>
            <Scroll label={text("bar.summary.label")} class="topic stack sections">
                <Frond state="ready" />
                <div class="stack" role="alert">
                    <p class="small">{text(isLost ? "bar.lost" : "bar.summary.label")}</p>
                    <h1 class="title reading">{summary.titleText}</h1>
                    <p class="reading">{summary.summaryText}</p>
                </div>
                <SummaryPoints summary={summary} />
            </Scroll>
            <footer class="actions last">
                {isLost && (
                    <Button look="main" onClick={() => post("continueLostSession")}>
                        {text("continue")}
                    </Button>
                )}
                <Button look={isLost ? "" : "main"} data-leaves onClick={close}>
                    {text("close")}
                </Button>
                <Button icon="copy" onClick={() => onCopy(summary.copyableText)}>
                    {text("copy")}
                </Button>
            </footer>
        </>
    );
}
