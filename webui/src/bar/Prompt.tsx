import type { ComponentChildren } from "preact";
import { useEffect, useLayoutEffect, useState } from "preact/hooks";
import { post } from "../native";
import { Composer, Tool } from "../parts/Controls";
import { Icon, type IconName } from "../parts/Marks";
import { text, tooLong } from "../texts";
import { asksAboutScreen, canSend } from "./shown";
import type { TextPrompt } from "./state";
import { useTypingOn } from "./useTypingOn";

// What is typed, which outlives the bar's changes of shape.
export interface TypedPrompt {
    words: string;
    setWords: (words: string) => void;
    send: () => void;
    complainOfLength: () => void;
}

// More isn't sent.
const maxLength = 4000;

export function useTypedPrompt(
    prompt: TextPrompt | undefined,
    say: (news: string, icon?: IconName) => void,
): TypedPrompt {
    const [words, setWords] = useState("");
    const returned = prompt?.returnedQuestion;
    // The next user sees nothing of it.
    useLayoutEffect(() => setWords(""), [prompt?.userID]);
    useEffect(() => {
        // What stands there already is newer.
        if (returned) setWords((now) => now || returned.text);
    }, [returned?.id]);
    // Who types slowly is still there.
    useEffect(() => {
        if (words) void post("keepRunning");
    }, [words]);
    const send = async () => {
        if (prompt && !asksAboutScreen(prompt) && prompt.isLivePaused)
            return say(text("bar.paused"), "alert");
        setWords("");
        const { accepted } = await post<{ accepted: boolean }>("sendPrompt", { text: words });
        if (accepted) return;
        setWords((since) => `${words.trim()} ${since}`);
        say(text("bar.notSent"), "alert");
    };
    useTypingOn((letter) => setWords((now) => now + letter));
    const complainOfLength = () => say(tooLong(maxLength), "alert");
    return { words, setWords, send, complainOfLength };
}

interface PromptProps {
    prompt: TextPrompt;
    typed: TypedPrompt;
    // Stands before the field instead of the choice of whom to ask.
    children?: ComponentChildren;
}

export function Prompt({ prompt, typed, children }: PromptProps) {
    const isAboutScreen = asksAboutScreen(prompt);
    const icon = isAboutScreen ? "screen" : "speech";
    const canChoose = prompt.isLiveConnected && prompt.isScreenAnalysisAvailable;
    return (
        <Composer
            label={text(isAboutScreen ? "bar.askScreen" : "bar.type")}
            value={typed.words}
            onInput={typed.setWords}
            onSend={typed.send}
            maxLength={maxLength}
            onTooLong={typed.complainOfLength}
            canSend={canSend(prompt)}
            onLineCount={(lineCount) => post("setTextPromptLineCount", { lineCount })}
        >
            {children ??
                (canChoose ? (
                    <Tool
                        icon={icon}
                        label={text(isAboutScreen ? "bar.toSession" : "bar.toScreen")}
                        onClick={() => post("toggleTextPromptMode")}
                    />
                ) : (
                    <span class="tool still">
                        <Icon name={icon} />
                    </span>
                ))}
        </Composer>
    );
}
