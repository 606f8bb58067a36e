import { post } from "../native";
import { Button } from "../parts/Controls";
import { grouped, text } from "../texts";
import type { Draft } from "./draft";
import { Section } from "./Setting";
import type { Session } from "./state";

interface InstructionsProps {
    session: Session;
    draft: Draft;
    onDone: (news: string) => void;
}

// More isn't kept.
const maxLength = 12000;

const isTooLong = (words: string) =>
    words.length > maxLength && [...new Intl.Segmenter().segment(words)].length > maxLength;

// How Quillfern should go about a session: own words, or those of a guided project.
export function Instructions({ session, draft, onDone }: InstructionsProps) {
    const { isAtWork, projectID: id, words, write } = draft;
    const { activeImportedSessionTemplateName: template, sessionContextText: applied } = session;
    const isChanged = words !== null && words !== applied;
    const isRefused = isChanged && isTooLong(words);
    const apply = async () => {
        await post("companion/applySessionInstructions", { id, text: words ?? "" });
        write(null);
        onDone(text("settings.applied"));
    };
    const clear = async () => {
        if (isAtWork) await post("companion/clearSessionInstructions");
        write(null);
    };
    return (
        <Section title={text("settings.instructions")}>
            <div class="stack instructions">
                {template && (
                    <p class="small">
                        {session.activeSessionContextSourceLabel}: <b>{template}</b>
                        <br />
                        {session.activeImportedSessionTemplateSummary}
                    </p>
                )}
                <textarea
                    class="input"
                    rows={3}
                    name="instructions"
                    aria-label={text("settings.instructions")}
                    placeholder={text("settings.instructions.example")}
                    value={words ?? applied}
                    onInput={({ currentTarget }) => write(currentTarget.value)}
                />
                {isRefused ? (
                    <p class="small failure" role="status">
                        {text("settings.instructions.tooLong", { count: grouped(maxLength) })}
                    </p>
                ) : (
                    session.sessionContextLoadStatusText && (
                        <p class="small">{session.sessionContextLoadStatusText}</p>
                    )
                )}
                <div class="line">
                    <Button look="compact" disabled={!isChanged || isRefused} onClick={apply}>
                        {text("settings.apply")}
                    </Button>
                    <Button look="plain compact" disabled={!applied && !words} onClick={clear}>
                        {text("settings.clear")}
                    </Button>
                </div>
            </div>
        </Section>
    );
}
