import type { ComponentChildren } from "preact";
import { copy } from "../copy";
import { Tool } from "../parts/Controls";
import { AskFirst } from "../parts/Messages";
import { text } from "../texts";

interface CopyProps {
    words: string;
    // What the button is about, where there are several.
    about?: string;
    onDone: (news: string) => void;
}

export function Copy({ words, about, onDone }: CopyProps) {
    return (
        <Tool
            icon="copy"
            label={text("copy")}
            aria-label={about ? `${text("copy")}: ${about}` : text("copy")}
            onClick={() => {
                copy(words);
                onDone(text("copied"));
            }}
        />
    );
}

interface DeletableProps {
    // What the button says.
    label: string;
    about?: string;
    question: string;
    onDelete: () => void;
    // The tools beside it, which the question takes the place of.
    children?: ComponentChildren;
}

export function Deletable({ label, about, question, onDelete, children }: DeletableProps) {
    return (
        <AskFirst question={question} yes={text("delete")} onYes={onDelete}>
            {(ask) => (
                <>
                    {children}
                    <Tool
                        icon="trash"
                        look="ends"
                        label={label}
                        aria-label={about ? `${label}: ${about}` : label}
                        onClick={ask}
                    />
                </>
            )}
        </AskFirst>
    );
}
