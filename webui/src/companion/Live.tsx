import { post } from "../native";
import { Button } from "../parts/Controls";
import { WithKeys } from "../parts/Keys";
import { type FrondState, Icon, Marked } from "../parts/Marks";
import { Log, Said } from "../parts/Messages";
import { Scroll } from "../parts/Panel";
import { Linked } from "../parts/WebLink";
import { numberOf, text } from "../texts";
import type { CompanionState, Session } from "./state";
import { ShowBar, Status } from "./Status";

// While a session runs or starts.
export function Live({ state }: { state: CompanionState }) {
    const { beta, permissions, session, settings, statusText } = state;
    const { isLivePaused: isPaused, transcriptEntries: said } = session;
    const isConnected = session.status === "connected";
    const isHandsFree = session.listeningMode === "handsFree";
    const frond = (): FrondState => {
        if (!isConnected) return "thinking";
        if (isPaused) return "paused";
        return session.hasMicrophone ? "listening" : "live";
    };
    const hint = () => {
        if (!isConnected) return session.statusText;
        if (!session.hasMicrophone && !isPaused) return text("companion.typeOnly");
        if (!permissions.accessibility)
            return text(isPaused ? "companion.paused" : "companion.listening");
        if (!isHandsFree) return holdToTalk;
        return isPaused ? pressToResume : pressToPause;
    };
    const keys = settings.shortcut.labels;
    const holdToTalk = <WithKeys words={text("companion.hold")} names={keys} />;
    const pressToPause = <WithKeys words={text("companion.pressToPause")} names={keys} />;
    const pressToResume = <WithKeys words={text("companion.pressToResume")} names={keys} />;
    return (
        <>
            <Status frond={frond()} title={isPaused ? text("companion.paused") : statusText}>
                {hint()}
            </Status>
            <div class="actions">
                {isConnected && isHandsFree && (
                    <Button
                        look="grow"
                        icon={isPaused ? "play" : "pause"}
                        onClick={() => post("companion/setListeningActive", { isActive: isPaused })}
                    >
                        {text(isPaused ? "resume" : "pause")}
                    </Button>
                )}
                {said.length ? (
                    <Button look="grow" onClick={() => post("companion/summarizeAndStop")}>
                        {text("bar.end.summarize")}
                    </Button>
                ) : (
                    <Button look="grow" onClick={() => post("companion/stopSession")}>
                        {text(isConnected ? "companion.end" : "cancel")}
                    </Button>
                )}
            </div>
            <IdleWarning seconds={session.idleAutoEndWarningRemainingSeconds} />
            {said.length > 0 && <SaidSoFar key={beta.email} said={said} />}
            {(!session.isAdaptiveBarVisible || session.canDiscardWithoutSummary) && (
                <>
                    <hr class="rule" />
                    <div class="actions last-line">
                        {!session.isAdaptiveBarVisible && <ShowBar look="plain compact" />}
                        <span class="grow" />
                        {session.canDiscardWithoutSummary && (
                            <Button
                                look="plain compact ends"
                                onClick={() => post("companion/discardSessionWithoutSummary")}
                            >
                                {text("bar.end.discard")}
                            </Button>
                        )}
                    </div>
                </>
            )}
        </>
    );
}

// Read out once, not at every second.
function IdleWarning({ seconds }: { seconds: number | null }) {
    return (
        <>
            <p class="only-heard" role="alert">
                {seconds !== null && text("companion.idle.heard")}
            </p>
            {seconds !== null && (
                <div class="notice">
                    <Icon name="alert" />
                    <div class="grow stack link">
                        <p>
                            <Marked
                                words={text("companion.idle", {
                                    time: numberOf(seconds, "second"),
                                })}
                            />
                        </p>
                        <Button
                            look="compact start"
                            onClick={() => post("companion/keepLiveSessionRunning")}
                        >
                            {text("bar.keepGoing")}
                        </Button>
                    </div>
                </div>
            )}
        </>
    );
}

function SaidSoFar({ said }: { said: Session["transcriptEntries"] }) {
    return (
        <section class="stack said-list">
            <h2 class="small">{text("companion.said")}</h2>
            <Scroll label={text("companion.said")} class="short" followsEnd>
                <Log label={text("companion.said")} isSpoken>
                    {said.map(({ id, speaker, text: words }) => (
                        <Said key={id} who={speaker} isMine={speaker !== text("quillfern")}>
                            <Linked words={words} />
                        </Said>
                    ))}
                </Log>
            </Scroll>
        </section>
    );
}
