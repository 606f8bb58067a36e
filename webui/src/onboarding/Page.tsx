import type { ComponentChildren } from "preact";
import { post } from "../native";
import { Button } from "../parts/Controls";
import { Scroll, useTitleFocus } from "../parts/Panel";
import { text } from "../texts";

interface PageProps {
    title: string;
    words?: ComponentChildren;
    // The buttons below. Without any, the page goes on by itself.
    foot: ComponentChildren;
    children?: ComponentChildren;
}

export function Page({ title, words, foot, children }: PageProps) {
    const heading = useTitleFocus(title);
    return (
        <>
            <Scroll label={title} class="body">
                <div class="stack narrow">
                    <h1 ref={heading} class="large" tabIndex={-1}>
                        {title}
                    </h1>
                    {words && <p>{words}</p>}
                </div>
                {children}
            </Scroll>
            <footer class="foot">{foot}</footer>
        </>
    );
}

export function Back() {
    return (
        <>
            <Button look="plain" onClick={() => post("moveBack")}>
                {text("back")}
            </Button>
            <span class="grow" />
        </>
    );
}

interface ContinueProps {
    isEnabled?: boolean;
    onClick?: () => void;
}

export function Continue({ isEnabled = true, onClick }: ContinueProps) {
    return (
        <Button look="main" disabled={!isEnabled} onClick={onClick ?? (() => post("moveForward"))}>
            {text("continue")}
        </Button>
    );
}

export function BackAndContinue(props: ContinueProps) {
    return (
        <>
            <Back />
            <Continue {...props} />
        </>
    );
}
