import { post } from "../native";
import { Said } from "../parts/Messages";
import { SummaryPoints } from "../parts/SummaryPoints";
import { Linked } from "../parts/WebLink";
import { text } from "../texts";
import { Halves, type TabProps } from "./Halves";
import type { HistoryState, SavedSession } from "./state";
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
            {summary && <SummaryPoints summary={summary} class="wide-apart" />}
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
