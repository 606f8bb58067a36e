import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Projects } from "../history/Projects";
import { Sessions } from "../history/Sessions";
import type { HistoryState, Tab } from "../history/state";
import { Tasks } from "../history/Tasks";
import { post } from "../native";
import { usePageState } from "../pageState";
import { Segments } from "../parts/Controls";
import { useToast } from "../parts/Messages";
import { Head, Panel } from "../parts/Panel";
import { text } from "../texts";

export function History() {
    const state = usePageState<HistoryState>("history/state");
    const [tab, selectTab] = useTab(state?.selectedTab ?? "projects");
    const visit = useVisit(state?.visit ?? 0);
    const [toast, say] = useToast();
    if (!state) return null;

    const tabs = (
        <Segments
            label={text("history")}
            kind="tabs"
            options={[
                { value: "projects", label: text("history.projects") },
                { value: "taskHistory", label: text("history.tasks") },
                { value: "sessionHistory", label: text("history.sessions") },
            ]}
            selected={tab}
            onSelect={selectTab}
        />
    );
    return (
        <Panel key={visit} label={text("history")} width="window" height="window">
            <Head title={text("history")} onClose={() => post("history/close")} />
            {tab === "projects" && <Projects section={state.projects} tabs={tabs} onDone={say} />}
            {tab === "taskHistory" && (
                <Tasks section={state.screenQuestions} tabs={tabs} onDone={say} />
            )}
            {tab === "sessionHistory" && (
                <Sessions section={state.sessions} tabs={tabs} onDone={say} />
            )}
            {toast}
        </Panel>
    );
}

// After other work the page begins anew, at what is current. But a half-typed name stays.
function useVisit(latest: number): number {
    const last = useRef(latest);
    const visit = useRef(latest);
    const isNaming = document.querySelector("article input");
    if (last.current !== latest && !isNaming) visit.current = latest;
    last.current = latest;
    return visit.current;
}

// A large state is on its way for a second or two, and may name the tab that was open before.
const stateDelay = 3000;

// The application says which tab to open, and hears which one was chosen.
function useTab(wanted: Tab): [Tab, (tab: Tab) => void] {
    const [tab, setTab] = useState(wanted);
    const chosenAt = useRef(-stateDelay);
    useLayoutEffect(() => {
        if (performance.now() - chosenAt.current > stateDelay) setTab(wanted);
    }, [wanted]);
    const select = (next: Tab) => {
        chosenAt.current = performance.now();
        setTab(next);
        void post("history/selectTab", { tab: next });
    };
    return [tab, select];
}
