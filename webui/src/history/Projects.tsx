import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { post } from "../native";
import { Button, Tool } from "../parts/Controls";
import { Icon } from "../parts/Marks";
import { Plan } from "../parts/Plan";
import { Linked } from "../parts/WebLink";
import { text } from "../texts";
import { Current, Halves, type TabProps } from "./Halves";
import type { HistoryState, Message, Project, ProjectSession } from "./state";
import { Copy, Deletable } from "./Tools";

export function Projects({ section, tabs, onDone }: TabProps<HistoryState["projects"]>) {
    const { canClear, entries, statusText } = section;
    return (
        <Halves
            tabs={tabs}
            label={text("history.projects")}
            statusText={statusText}
            items={entries}
            onChoose={({ id }) => post("history/selectProject", { id })}
            emptyWords={text("history.projects.empty")}
            create={
                <Button
                    look={entries.length ? "" : "main"}
                    icon={entries.length ? "more" : undefined}
                    onClick={() => post("history/startProject")}
                >
                    {text(entries.length ? "history.projects.new" : "history.projects.first")}
                </Button>
            }
            onClear={canClear ? () => post("history/clearProjects") : undefined}
        >
            {(project) => <Details project={project} onDone={onDone} />}
        </Halves>
    );
}

interface DetailsProps {
    project: Project;
    onDone: (news: string) => void;
}

function Details({ project, onDone }: DetailsProps) {
    const { id, planItems, planProgressText, sessions, summaryText } = project;
    return (
        <>
            <header class="stack narrow">
                <Title project={project} />
                {summaryText && <p class="reading">{summaryText}</p>}
                <div class="actions below">
                    <Button look="main" onClick={() => post("history/resumeProject", { id })}>
                        {text("resume")}
                    </Button>
                    <Button
                        onClick={({ detail: clicks }) => {
                            // A double click wants one, too.
                            if (clicks < 2) void post("history/startProjectSession", { id });
                        }}
                    >
                        {text("companion.newSession")}
                    </Button>
                </div>
            </header>
            <section class="stack">
                <div class="line">
                    <h3 class="strong grow">{text("history.plan")}</h3>
                    <p class="small">{planProgressText}</p>
                </div>
                {planItems.length > 0 && (
                    <div class="reading">
                        <Plan
                            label={text("history.plan")}
                            steps={planItems.map(({ detailText, kind, status, titleText }) => ({
                                status,
                                title: titleText,
                                detail: detailText,
                                kind,
                            }))}
                        />
                    </div>
                )}
            </section>
            {sessions.length > 0 && (
                <section>
                    <h3 class="strong">{text("history.sessions")}</h3>
                    {sessions.map((session) => (
                        <Session key={session.id} session={session} onDone={onDone} />
                    ))}
                </section>
            )}
        </>
    );
}

function Title({ project: { id, titleText } }: { project: Project }) {
    const [title, setTitle] = useState<string | null>(null);
    const field = useRef<HTMLInputElement>(null);
    const isRenaming = title !== null;
    useLayoutEffect(() => field.current?.select(), [isRenaming]);
    if (!isRenaming)
        return (
            <div class="line tools">
                <h2 class="large grow one-line" title={titleText}>
                    {titleText}
                </h2>
                <Deletable
                    label={text("history.projects.delete")}
                    question={text("history.projects.delete.question", { title: titleText })}
                    onDelete={() => post("history/deleteProject", { id })}
                >
                    <Tool
                        icon="pencil"
                        label={text("history.rename")}
                        onClick={() => setTitle(titleText)}
                    />
                </Deletable>
            </div>
        );
    return (
        <form
            class="line"
            onSubmit={(event) => {
                event.preventDefault();
                if (title.trim()) void post("history/renameProject", { id, title });
                setTitle(null);
            }}
            onKeyDown={(event) => {
                if (event.key !== "Escape" || event.isComposing) return;
                event.preventDefault();
                setTitle(null);
            }}
        >
            <input
                ref={field}
                class="input"
                name="title"
                aria-label={text("history.rename")}
                maxLength={120}
                value={title}
                onInput={({ currentTarget: { value } }) => setTitle(value)}
            />
            <Button type="submit" disabled={!title.trim()}>
                {text("history.rename")}
            </Button>
            <Button look="plain" onClick={() => setTitle(null)}>
                {text("cancel")}
            </Button>
        </form>
    );
}

interface SessionProps {
    session: ProjectSession;
    onDone: (news: string) => void;
}

function Session({ session, onDone }: SessionProps) {
    const { id, isCurrent, isUnloaded, messages, metadataText, titleText } = session;
    const [isOpen, setIsOpen] = useState(isCurrent);
    const toggle = () => {
        setIsOpen(!isOpen);
        // Its messages may not be here yet.
        if (!isOpen) void post("history/selectSession", { id });
    };
    return (
        <>
            <button type="button" class="row" aria-expanded={isOpen} onClick={toggle}>
                <Icon name={isOpen ? "down" : "right"} />
                <span class="grow">
                    {titleText}
                    <br />
                    <span class="small">{metadataText}</span>
                </span>
                {isCurrent && <Current />}
            </button>
            {isOpen && (
                <ol class="stack messages" aria-label={titleText}>
                    {messages.map((message) => (
                        <Line key={message.id} message={message} onDone={onDone} />
                    ))}
                    {!messages.length && (
                        <li class="small">
                            {text(isUnloaded ? "history.notLoaded" : "history.noMessages")}
                        </li>
                    )}
                </ol>
            )}
        </>
    );
}

function Line({ message, onDone }: { message: Message; onDone: (news: string) => void }) {
    const { copyableText, kindText, metadataText, roleText, text: words } = message;
    // What the program notes itself is a change of the plan, with the whole plan below it.
    const isChange = roleText !== text("you") && roleText !== text("quillfern");
    const [change, plan] = isChange ? words.split(/\n+(.*)/s) : [];
    return (
        <li class={roleText === text("you") ? "said mine" : "said"} title={metadataText}>
            <div class="line">
                <span class="who grow">
                    {roleText} · {kindText}
                </span>
                <Copy words={copyableText} about={words.slice(0, 60)} onDone={onDone} />
            </div>
            {change && plan ? (
                <details>
                    <summary>
                        <Linked words={change} />
                    </summary>
                    <p class="reading">
                        <Linked words={plan} />
                    </p>
                </details>
            ) : (
                <p class="reading">
                    <Linked words={words} />
                </p>
            )}
        </li>
    );
}
