import { post } from "../native";
import { Said } from "../parts/Messages";
import { Linked } from "../parts/WebLink";
import { text, type TextKey } from "../texts";
import { Halves, type TabProps } from "./Halves";
import type { HistoryState, SavedSession, Summary } from "./state";
import { Copy, Deletable } from "./Tools";

export function Sessions({ section, tabs, onDone }: TabProps<HistoryState["sessions"]>) {
    const { canClear, entries, statusText } = section;
    return (
        <Halves
            tabs={tabs}
            label={text("history.sessions")}
            statusText={statusText}
            items={entries}
            emptyWords={text("history.sessions.empty")}
            onClear={canClear ? () => post("history/clearSessionHistory") : undefined}
        >
            {(session) => <Details session={session} onDone={onDone} />}
        </Halves>
    );
}

interface DetailsProps {
    session: SavedSession;
    onDone: (news: string) => void;
}

function Details({ session, onDone }: DetailsProps) {
    const { id, metadataText, summary, titleText, transcriptEntries, transcriptText } = session;
    return (
        <>
            <header class="stack narrow">
                <div class="line tools">
                    <h2 class="large grow one-line" title={titleText}>
                        {titleText}
                    </h2>
                    <Deletable
                        label={text("history.sessions.delete")}
                        question={text("history.sessions.delete.question")}
                        onDelete={() => post("history/deleteSessionEntry", { id })}
                    >
                        {summary && (
                            <Copy
                                words={summary.copyableText}
                                about={text("bar.summary.label")}
                                onDone={onDone}
                            />
                        )}
                    </Deletable>
                </div>
                <p class="small">{metadataText}</p>
                {summary && <p class="reading below">{summary.summaryText}</p>}
            </header>
            {summary && <Points summary={summary} />}
            {transcriptEntries.length > 0 && (
                <section class="stack said-list">
                    <div class="line">
                        <h3 class="strong grow">{text("bar.transcript")}</h3>
                        <Copy
                            words={transcriptText}
                            about={text("bar.transcript")}
                            onDone={onDone}
                        />
                    </div>
                    <ol class="stack said-list">
                        {transcriptEntries.map((entry) => (
                            <Said
                                key={entry.id}
                                who={entry.speaker}
                                isMine={entry.speaker !== text("quillfern")}
                            >
                                <Linked words={entry.text} />
                            </Said>
                        ))}
                    </ol>
                </section>
            )}
        </>
    );
}

function Points({ summary }: { summary: Summary }) {
    const groups: [TextKey, string[]][] = [
        ["bar.summary.done", summary.completedItems],
        ["bar.summary.decided", summary.decisions],
        ["bar.summary.blocked", summary.blockers],
        ["bar.summary.next", summary.nextSteps],
        ["history.remembered", summary.memoryItems],
    ];
    const filled = groups.filter(([, items]) => items.length);
    if (!filled.length) return null;
    return (
        <div class="two-columns wide-apart">
            {filled.map(([title, items]) => (
                <section key={title}>
                    <h3 class="strong">{text(title)}</h3>
                    <ul class="points reading">
                        {items.map((item, index) => (
                            <li key={index}>{item}</li>
                        ))}
                    </ul>
                </section>
            ))}
        </div>
    );
}
