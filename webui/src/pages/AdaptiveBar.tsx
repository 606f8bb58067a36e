import type { ComponentChildren } from "preact";
import { Answer } from "../bar/Answer";
import { Card, Chips } from "../bar/Card";
import { Minimized } from "../bar/Minimized";
import { PlanTab } from "../bar/PlanTab";
import { Prompt, useTypedPrompt } from "../bar/Prompt";
import { SessionEnd } from "../bar/SessionEnd";
import { frondState, type Shown, shownOnTab, subjectOnTab, transcriptEntries } from "../bar/shown";
import type { BarState, DeepThinking, TranscriptEntry } from "../bar/state";
import { useBarState } from "../bar/useBarState";
import { post } from "../native";
import { Button } from "../parts/Controls";
import { Frond } from "../parts/Marks";
import { Log, Said, useToast } from "../parts/Messages";
import { Panel, Scroll } from "../parts/Panel";
import { Steps } from "../parts/Plan";
import { text } from "../texts";

export function AdaptiveBar() {
    const state = useBarState<BarState>("adaptiveBar/state");
    const [toast, say] = useToast();
    const typed = useTypedPrompt(state?.textPrompt, say);
    // The pointer is drawn by a window of its own.
    if (!state || state.mode === "pointer") return null;

    const copy = async (words: string) => {
        await post("copyText", { text: words });
        say(text("copied"));
    };
    const contents = () => {
        if (state.overlay) return <SessionEnd state={state} onCopy={copy} />;
        if (state.mode === "minimized") return <Minimized state={state} typed={typed} />;
        return (
            <Panel label={text(`bar.${state.selectedSurface}`)} {...state.layout} class="bar" isHandle>
                {state.deepThinking && <Working progress={state.deepThinking} />}
                {state.mode === "richCard" && <Tab state={state} onCopy={copy} />}
                {state.mode === "textBar" && (
                    <Topic state={state} label={text("bar.now")} subject={state.content.text}>
                        <p class="reading">{state.content.text}</p>
                    </Topic>
                )}
                {state.mode === "steps" && <StepPager state={state} />}
                {state.mode !== "steps" && (
                    <footer class="full last">
                        <Prompt prompt={state.textPrompt} typed={typed} />
                    </footer>
                )}
            </Panel>
        );
    };
    return (
        <>
            {contents()}
            {toast}
        </>
    );
}

// Deep thinking: a line of its own, whatever stands below.
function Working({ progress }: { progress: DeepThinking }) {
    const { detailText, phase, steps, titleText } = progress;
    const current = steps.findIndex(({ status }) => status === "active");
    const label =
        current < 0
            ? titleText
            : text("bar.working.step", {
                  number: current + 1,
                  count: steps.length,
                  name: steps[current]!.labelText,
              });
    return (
        <div class="working" role="status">
            <Frond state={phase === "failed" ? "failed" : phase === "done" ? "live" : "thinking"} />
            <p class="one-line grow">
                <b class="strong">{titleText}</b> <span class="small">{detailText}</span>
            </p>
            <Steps label={label} statuses={steps.map(({ status }) => status)} />
        </div>
    );
}

interface TopicProps {
    state: BarState;
    label: string;
    class?: string;
    followsEnd?: boolean;
    subject?: string;
    children: ComponentChildren;
}

// The frond in the gutter and something to read beside it. The line above may have a frond already.
function Topic({ state, class: extra = "", children, ...scroll }: TopicProps) {
    return (
        <Scroll class={`topic stack ${extra}`} {...scroll}>
            {!state.deepThinking && <Frond state={frondState(state.activity, state.liveStatus)} />}
            {children}
        </Scroll>
    );
}

function Tab({ state, onCopy }: { state: BarState; onCopy: (words: string) => void }) {
    const { activity, deepThinking, liveStatus, plan, selectedSurface, transcript } = state;
    const label = text(`bar.${selectedSurface}`);
    const shown: Shown = shownOnTab(state);
    const topic = { state, label, subject: subjectOnTab(state) };
    switch (shown) {
        case "card": {
            const { belowCard } = state.recentExchange;
            return (
                <Topic {...topic} followsEnd={belowCard.length > 0}>
                    <Card content={state.content} onCopy={onCopy} />
                    <Since entries={belowCard} />
                    <Chips state={state} />
                </Topic>
            );
        }
        case "plan":
            return (
                <>
                    <PlanTab
                        plan={plan}
                        frond={deepThinking ? null : frondState(activity, liveStatus)}
                    />
                    <Chips state={state} />
                </>
            );
        case "answer": {
            const { talkBelow, transcript } = state.screenQuestion;
            return (
                <Topic
                    {...topic}
                    class="answer"
                    followsEnd={transcript.isPresented || talkBelow.length > 0}
                >
                    <Answer state={state} />
                    <Since entries={talkBelow} />
                </Topic>
            );
        }
        case "exchange": {
            const { userEntry, assistantEntry } = state.recentExchange;
            return (
                <Topic {...topic} followsEnd>
                    <Conversation
                        label={label}
                        entries={[userEntry, assistantEntry].filter((entry) => entry !== null)}
                    />
                    <Chips state={state} />
                </Topic>
            );
        }
        case "transcript":
            return (
                <>
                    <Topic {...topic} followsEnd>
                        <Conversation label={label} entries={transcriptEntries(state)} />
                    </Topic>
                    {transcript.isPresented && transcript.canExpand && (
                        <div class="more">
                            <Button
                                look="plain compact"
                                icon={transcript.isExpanded ? "up" : "down"}
                                aria-expanded={transcript.isExpanded}
                                onClick={() => post("toggleTranscriptExpanded")}
                            >
                                {text(transcript.isExpanded ? "showLess" : "showMore")}
                            </Button>
                        </div>
                    )}
                </>
            );
        case "nothing":
            return (
                <Topic {...topic}>
                    <p>
                        {selectedSurface === "now" && liveStatus.status === "connected"
                            ? liveStatus.connectedTitleText
                            : text(`bar.${selectedSurface}.empty`)}
                    </p>
                    <Chips state={state} />
                </Topic>
            );
    }
}

// What has been said since the card or the answer came
function Since({ entries }: { entries: TranscriptEntry[] }) {
    if (!entries.length) return null;
    return (
        <div class="since">
            <Conversation label={text("bar.transcript")} entries={entries} />
        </div>
    );
}

function Conversation({ label, entries }: { label: string; entries: TranscriptEntry[] }) {
    return (
        <Log label={label} isSpoken>
            {entries.map((entry) => (
                <Said key={entry.id} who={entry.speakerDisplayName} isMine={entry.speaker === "user"}>
                    {entry.text}
                </Said>
            ))}
        </Log>
    );
}

function StepPager({ state }: { state: BarState }) {
    const { all, canGoNext, canGoPrevious, count, currentText, index } = state.steps;
    const place = text("bar.step", { number: index + 1, count });
    return (
        <>
            <Topic state={state} label={place} class="task tight" subject={currentText}>
                <p class="small">{place}</p>
                <p class="strong reading" aria-live="polite">
                    {currentText}
                </p>
            </Topic>
            <div class="line last">
                <Steps
                    label={place}
                    statuses={all.map((_, each) =>
                        each < index ? "done" : each === index ? "active" : "pending",
                    )}
                />
                <span class="grow" />
                <Button
                    look="plain compact"
                    disabled={!canGoPrevious}
                    onClick={() => post("previousStep")}
                >
                    {text("back")}
                </Button>
                <Button look="compact" disabled={!canGoNext} onClick={() => post("nextStep")}>
                    {text("bar.step.next")}
                </Button>
            </div>
        </>
    );
}
