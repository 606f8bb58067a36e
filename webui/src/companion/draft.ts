import { useRef, useState } from "preact/hooks";
import type { CompanionState } from "./state";

// Instructions that somebody is writing and hasn't applied.
export interface Draft {
    // Null while nothing has been changed.
    words: string | null;
    write: (words: string | null) => void;
    // Whose instructions they are. Another project may have come to work since.
    projectID: string | undefined;
    isAtWork: boolean;
}

// Each project has its own draft. It outlives the settings page: a click beside the panel must not
// take what somebody has written.
export function useDraft(state: CompanionState | null): Draft {
    const [drafts, setDrafts] = useState<Record<string, string | null>>({});
    const projectID = useRef<string>();
    const atWork = state?.currentProject?.id;
    const keyOf = (id = "") => `${state?.beta.email} ${id}`;

    // Nobody is taken to another project in the middle of a sentence.
    const isWriting = state?.page === "settings" && drafts[keyOf(projectID.current)] != null;
    if (!isWriting) projectID.current = atWork;

    // What was written without a project is for the next one that has no instructions.
    const key = keyOf(projectID.current);
    const isFree = drafts[key] == null && !state?.session.sessionContextText;
    return {
        words: drafts[key] ?? (isFree ? drafts[keyOf()] : null) ?? null,
        write: (words) =>
            setDrafts((now) => ({ ...now, ...(isFree && { [keyOf()]: null }), [key]: words })),
        projectID: projectID.current,
        isAtWork: projectID.current === atWork,
    };
}
