import { post } from "../native";
import { Button } from "../parts/Controls";
import { Linked } from "../parts/WebLink";
import { text } from "../texts";
import { Halves, type TabProps } from "./Halves";
import type { HistoryState, ScreenQuestion, Thread } from "./state";
import { Copy, Deletable } from "./Tools";

// Questions about the screen, by the task they belong to.
export function Tasks({ section, tabs, onDone }: TabProps<HistoryState["screenQuestions"]>) {
    const { canClear, statusText, threads } = section;
    return (
        <Halves
            tabs={tabs}
            label={text("history.tasks")}
            statusText={statusText}
            items={threads}
            emptyWords={text("history.tasks.empty")}
            create={
                <Button
                    look={threads.length ? "" : "main"}
                    icon={threads.length ? "more" : undefined}
                    onClick={() => post("history/startScreenQuestionThread")}
                >
                    {text("history.tasks.new")}
                </Button>
            }
            onClear={canClear ? () => post("history/clearScreenQuestionHistory") : undefined}
        >
            {(thread) => <Details thread={thread} onDone={onDone} />}
        </Halves>
    );
}

interface DetailsProps {
    thread: Thread;
    onDone: (news: string) => void;
}

function Details({ thread, onDone }: DetailsProps) {
    const { entries, id, metadataText, titleText } = thread;
    return (
        <>
            <header class="stack narrow">
                <div class="line tools">
                    <h2 class="large grow two-lines">{titleText}</h2>
                    <Deletable
                        label={text("history.tasks.delete")}
                        question={text("history.tasks.delete.question")}
                        onDelete={() => post("history/deleteScreenQuestionThread", { id })}
                    />
                </div>
                <p class="small">{metadataText}</p>
                <div class="actions below">
                    <Button
                        look="main"
                        onClick={() => post("history/continueScreenQuestionThread", { id })}
                    >
                        {text("continue")}
                    </Button>
                </div>
            </header>
            <ol class="stack questions">
                {entries.map((entry) => (
                    <Asked key={entry.id} entry={entry} onDone={onDone} />
                ))}
            </ol>
        </>
    );
}

function Asked({ entry, onDone }: { entry: ScreenQuestion; onDone: (news: string) => void }) {
    const { answerText, copyableText, detailText, id, questionText } = entry;
    const facts = [
        entry.metadataText,
        entry.didUpdatePlan && text("history.planUpdated"),
        entry.didUpdateWorkingContext && text("history.contextUpdated"),
    ];
    return (
        <li class="stack narrow">
            <div class="line">
                <h3 class="strong reading grow">{questionText}</h3>
                <Deletable
                    label={text("history.question.delete")}
                    about={questionText}
                    question={text("history.question.delete.question")}
                    onDelete={() => post("history/deleteScreenQuestionEntry", { id })}
                >
                    <Copy words={copyableText} about={questionText} onDone={onDone} />
                </Deletable>
            </div>
            <p class="reading">
                <Linked words={answerText} />
            </p>
            {entry.hasDetailBeyondAnswer && (
                <details class="sheet">
                    <summary class="strong">{text("history.details")}</summary>
                    <p class="reading">
                        <Linked words={detailText} />
                    </p>
                </details>
            )}
            <p class="small">{facts.filter(Boolean).join(" · ")}</p>
        </li>
    );
}
