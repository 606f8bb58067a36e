import type { JSX } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { post } from "../native";
import { Button, Tool } from "../parts/Controls";
import { Frond, Icon, type IconName } from "../parts/Marks";
import { Panel } from "../parts/Panel";
import { text, type TextKey } from "../texts";
import { Microphone } from "./Microphone";
import { Prompt, type TypedPrompt } from "./Prompt";
import { frondState, isNotice, isRunning, offersWaysToStart } from "./shown";
import type { BarState, StartKind } from "./state";

interface MinimizedProps {
    state: BarState;
    typed: TypedPrompt;
}

export function Minimized({ state, typed }: MinimizedProps) {
    const { activity, content, layout, liveStartContext, liveStatus, textPrompt } = state;
    const isFolded = content.isMinimizedTextCollapsed;
    const frond = isNotice(state) ? "failed" : frondState(activity, liveStatus);
    const fold = (
        <button
            type="button"
            class={isFolded ? "tool" : "bare fold"}
            title={text(isFolded ? "bar.unfold" : "bar.fold")}
            aria-label={text(isFolded ? "bar.unfold" : "bar.fold")}
            data-leaves
            onClick={() => post("setMinimizedTextCollapsed", { isCollapsed: !isFolded })}
        >
            <Frond state={frond} />
        </button>
    );
    const size = { width: layout.width, height: layout.height };
    if (isFolded)
        return (
            <Panel label={text("bar.label")} {...size} class="folded" isHandle>
                {fold}
            </Panel>
        );

    const isQuestionInLine = textPrompt.showsMinimizedPrompt && textPrompt.canToggleMinimizedPrompt;
    return (
        <Panel label={text("bar.label")} {...size} isHandle>
            <div class="small-bar">
                {fold}
                {isQuestionInLine ? (
                    <QuestionInLine prompt={textPrompt} typed={typed} />
                ) : (
                    <Line state={state} />
                )}
            </div>
            {liveStartContext.isChooserPresented && (
                <WaysToStart context={liveStartContext} isAbove={state.opensUpwards} />
            )}
            {textPrompt.showsMinimizedPrompt && !isQuestionInLine && (
                <div class="small-prompt">
                    <Prompt prompt={textPrompt} typed={typed} />
                </div>
            )}
        </Panel>
    );
}

// What the small bar says, or the way to start when it has nothing to say.
function Line({ state }: { state: BarState }) {
    const { activity, content, listening, liveStatus, screenQuestion, textPrompt } = state;
    const { status } = liveStatus;
    const statusText = status === "connected" ? liveStatus.connectedTitleText : liveStatus.displayText;
    const isAtRest = !isRunning(liveStatus) && status !== "stopping";
    const words =
        content.minimizedText ??
        (isAtRest ? screenQuestion.preview?.questionText : statusText) ??
        null;
    if (words === null) return <Start state={state} />;

    const wayOn = wayOnFrom(state);
    const look = isAtRest ? "two-lines" : "strong block one-line";
    // As many as the window has room for above the field
    const field = textPrompt.showsMinimizedPrompt ? textPrompt.composerHeight + 10 : 0;
    const lines = { "--lines": Math.max(2, Math.floor((state.layout.height - field - 12) / 20)) };
    const tip = isNotice(state) ? undefined : words; // a notice is there to its end
    return (
        <>
            {content.canExpandMinimizedContent ? (
                <button type="button" class="bare grow" title={tip} onClick={() => post("expand")}>
                    <span class={look} style={lines}>
                        {words}
                    </span>
                </button>
            ) : (
                <p class={`grow ${look}`} style={lines} title={tip} role="status">
                    {words}
                </p>
            )}
            {status === "connected" && (
                <span class="only-heard" role="status">
                    {activity.isListening || activity.isThinking ? activity.titleText : ""}
                </span>
            )}
            {listening.isVisible && <Microphone listening={listening} />}
            {isAtRest && liveStatus.canStart && (
                <Button look="compact" onClick={() => post(wayOn.action)}>
                    {text(wayOn.label)}
                </Button>
            )}
        </>
    );
}

function wayOnFrom(state: BarState): { action: string; label: TextKey } {
    if (state.liveStatus.isSignInLost) return { action: "signInAgain", label: "settings.signIn" };
    if (state.liveStatus.isConnectionLost) return { action: "continueLostSession", label: "continue" };
    return { action: "toggleLiveSession", label: isNotice(state) ? "bar.startAgain" : "bar.start" };
}

function Start({ state }: { state: BarState }) {
    const { liveStartContext, liveStatus, projectRoute, textPrompt } = state;
    const isOpen = liveStartContext.isChooserPresented;
    return (
        <>
            <Button
                look="plain grow"
                disabled={!liveStatus.canStart}
                onClick={() => post("toggleLiveSession")}
            >
                {liveStartContext.titleText}
            </Button>
            {projectRoute.isVisible && (
                <Tool
                    icon={projectRoute.systemImageName === "flag.checkered" ? "challenge" : "project"}
                    label={projectRoute.titleText}
                    title={projectRoute.helpText}
                    onClick={() => post("openProjectRoute")}
                />
            )}
            {textPrompt.canToggleMinimizedPrompt && (
                <Tool
                    icon="keyboard"
                    label={text("bar.typeInstead")}
                    onClick={() => post("toggleMinimizedTextPrompt")}
                />
            )}
            {offersWaysToStart(state) && (
                <Tool
                    icon={isOpen === state.opensUpwards ? "down" : "up"}
                    label={text("bar.waysToStart")}
                    aria-haspopup="menu"
                    aria-expanded={isOpen}
                    onClick={() => post("toggleLiveStartChooser")}
                />
            )}
        </>
    );
}

// Only ever opened by somebody who wants to type, so it takes the focus.
function QuestionInLine({ prompt, typed }: { prompt: BarState["textPrompt"]; typed: TypedPrompt }) {
    const place = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => place.current?.querySelector("textarea")?.focus(), []);
    const leave = () => post("toggleMinimizedTextPrompt");
    return (
        <div
            class="grow"
            ref={place}
            onKeyDown={({ key }) => {
                if (key === "Escape" && !typed.words) void leave();
            }}
        >
            <Prompt prompt={prompt} typed={typed}>
                <Tool icon="mic" label={text("bar.talkInstead")} data-leaves onClick={leave} />
            </Prompt>
        </div>
    );
}

const startIcons: Record<StartKind, IconName> = {
    currentGuidedProject: "play",
    quick: "mic",
    project: "project",
    guidedProject: "open",
    challenge: "challenge",
};

function start(kind: StartKind) {
    if (kind === "project") return post("openProjectHistory");
    if (kind === "guidedProject") return post("openProjectTemplates");
    return post("startLiveSession", { kind });
}

interface WaysToStartProps {
    context: BarState["liveStartContext"];
    isAbove: boolean;
}

function WaysToStart({ context, isAbove }: WaysToStartProps) {
    const menu = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => menu.current?.querySelector("button")?.focus(), []);

    const onKeyDown = (event: JSX.TargetedKeyboardEvent<HTMLDivElement>) => {
        const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
        if (!step && event.key !== "Escape") return;
        event.preventDefault();
        if (!step) return void post("dismissLiveStartChooser");
        const rows = Array.from(event.currentTarget.querySelectorAll("button"));
        const next = rows.indexOf(document.activeElement as HTMLButtonElement) + step;
        rows[(next + rows.length) % rows.length]?.focus();
    };
    return (
        <div
            class={`ways-to-start ${isAbove ? "above" : ""}`}
            role="menu"
            aria-label={context.titleText}
            ref={menu}
            onKeyDown={onKeyDown}
        >
            {context.options.map(({ kind, labelText, helpText, isEnabled }) => (
                <button
                    key={kind}
                    type="button"
                    class="row"
                    role="menuitem"
                    title={helpText}
                    disabled={!isEnabled}
                    onClick={() => start(kind)}
                >
                    <Icon name={startIcons[kind]} />
                    <span class="grow">
                        <span class="strong block one-line">{labelText}</span>
                        <span class="small block one-line">{helpText.split("\n", 1)}</span>
                    </span>
                </button>
            ))}
        </div>
    );
}
