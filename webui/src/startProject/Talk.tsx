import { useLayoutEffect, useRef } from "preact/hooks";
import { Button, Composer, Switch } from "../parts/Controls";
import { Frond } from "../parts/Marks";
import { Log, Notice, Said, useToast } from "../parts/Messages";
import { Scroll } from "../parts/Panel";
import { text, tooLong } from "../texts";
import type { Intake } from "./intake";

interface TalkProps {
    intake: Intake;
    // What is being written.
    words: string;
    onWrite: (words: string) => void;
    aimsHigher: boolean;
    onAimHigher: (aimsHigher: boolean) => void;
    onSay: (words: string) => void;
    onSayAgain: () => void;
    onPlan: () => void;
}

// More of a turn isn't read.
const maxLength = 1000;

export function Talk(props: TalkProps) {
    const { intake, words, onWrite, onSay, onSayAgain } = props;
    const [toast, say] = useToast();
    const foot = useRef<HTMLElement>(null);
    const focusField = () => foot.current?.querySelector("textarea")?.focus();
    useLayoutEffect(focusField, []);
    return (
        <>
            <Scroll label={text("project.talk")} class="body near" followsEnd>
                <Log label={text("project.talk")}>
                    <Said who={text("quillfern")} isMine={false}>
                        {text("project.opening")}
                    </Said>
                    {intake.turns.map((turn, index) => (
                        <Said
                            key={index}
                            who={text(turn.role === "user" ? "you" : "quillfern")}
                            isMine={turn.role === "user"}
                        >
                            {turn.text}
                        </Said>
                    ))}
                    {intake.isWaiting && (
                        <Said who={text("quillfern")} isMine={false}>
                            <Frond state="thinking" size={20} />
                            <span class="only-heard">{text("project.thinking")}</span>
                        </Said>
                    )}
                </Log>
                {intake.failure !== null && (
                    <Notice isFailure>
                        <p class="reading">{intake.failure}</p>
                        <Button look="compact" onClick={onSayAgain}>
                            {text("tryAgain")}
                        </Button>
                    </Notice>
                )}
                {intake.chips.length > 0 && (
                    <div class="chips">
                        {intake.chips.map((chip) => (
                            <button
                                key={chip.text}
                                type="button"
                                class="chip"
                                title={chip.text}
                                onClick={() => {
                                    onSay(chip.text);
                                    focusField();
                                }}
                            >
                                {chip.title}
                            </button>
                        ))}
                    </div>
                )}
                {(intake.project || intake.isReady) && <SoFar {...props} />}
            </Scroll>
            <footer class="foot" ref={foot}>
                <div class="grow">
                    <Composer
                        label={text("project.answer")}
                        value={words}
                        onInput={onWrite}
                        canSend={!intake.isWaiting}
                        maxLength={maxLength}
                        onTooLong={() => say(tooLong(maxLength), "alert")}
                        onSend={() => {
                            onSay(words);
                            onWrite("");
                        }}
                    />
                </div>
            </footer>
            {toast}
        </>
    );
}

function SoFar({ intake, aimsHigher, onAimHigher, onPlan }: TalkProps) {
    const { isWaiting, project } = intake;
    return (
        <section class="sheet stack so-far" aria-label={text("project.soFar")}>
            {project && (
                <>
                    <p class="small">{text("project.soFar")}</p>
                    <h2 class="strong reading">{project.title}</h2>
                    {project.requirements.length > 0 && (
                        <ul class="points reading">
                            {project.requirements.map((requirement, index) => (
                                <li key={index}>{requirement}</li>
                            ))}
                        </ul>
                    )}
                </>
            )}
            <label class="line">
                <span class="grow">{text("project.higher")}</span>
                <Switch label={text("project.higher")} isOn={aimsHigher} onChange={onAimHigher} />
            </label>
            <Button look="main" disabled={isWaiting} onClick={onPlan}>
                {text("project.write")}
            </Button>
        </section>
    );
}
