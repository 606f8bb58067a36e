import { Card, type CardContent } from "../bar/Card";
import { post } from "../native";
import { type PageState, usePageState } from "../pageState";
import { Frond, type FrondState } from "../parts/Marks";
import { useToast } from "../parts/Messages";
import { Panel, Scroll } from "../parts/Panel";
import { Plan, type StepStatus } from "../parts/Plan";
import { text } from "../texts";
import { useWantedHeight } from "../wantedHeight";

// What a live session shows where there is no bar: two small panels at the edge of the screen.
const width = 340;
const tallest = 480;

interface LiveGuideState extends PageState {
    frond: FrondState;
    phaseText: string;
    newestText: string | null;
    card: CardContent;
}

export function LiveGuide() {
    const state = usePageState<LiveGuideState>("liveGuide/state");
    const [toast, say] = useToast();
    useWantedHeight(tallest);
    if (!state) return null;
    const copy = async (words: string) => {
        await post("copyText", { text: words });
        say(text("copied"));
    };
    return (
        <>
            <Panel label={text("bar.label")} width={width} height="window" class="bar">
                <Scroll label={text("bar.label")} class="topic stack">
                    <Frond state={state.frond} />
                    <p class="strong" role="status">
                        {state.phaseText}
                    </p>
                    {state.newestText && <p class="two-lines">{state.newestText}</p>}
                    <Card content={state.card} onCopy={copy} />
                </Scroll>
            </Panel>
            {toast}
        </>
    );
}

interface LivePlanState extends PageState {
    titleText: string;
    tasks: { status: StepStatus; title: string; detail: string | null }[];
}

export function LivePlan() {
    const state = usePageState<LivePlanState>("livePlan/state");
    useWantedHeight(tallest);
    if (!state) return null;
    return (
        <Panel label={text("bar.plan")} width={width} height="window">
            <Scroll label={text("bar.plan")} class="body stack overlay-plan">
                <h1 class="title">{state.titleText}</h1>
                <Plan label={text("bar.plan")} steps={state.tasks} />
            </Scroll>
        </Panel>
    );
}
