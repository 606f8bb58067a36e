import { post } from "../native";
import { Microphone, Screen } from "../onboarding/Access";
import { FirstSession } from "../onboarding/FirstSession";
import { Promises } from "../onboarding/Promises";
import { Role } from "../onboarding/Role";
import { SignIn } from "../onboarding/SignIn";
import type { OnboardingState } from "../onboarding/state";
import { usePageState } from "../pageState";
import { Tool } from "../parts/Controls";
import { Frond } from "../parts/Marks";
import { Panel } from "../parts/Panel";
import { Steps } from "../parts/Plan";
import { text } from "../texts";
import { useWantedHeight } from "../wantedHeight";

// A newcomer's way to the first session.
export function Onboarding() {
    useWantedHeight(Infinity); // first: a new step's height is told before it is said to be drawn
    const state = usePageState<OnboardingState>("onboarding/state");
    if (!state) return null;

    const { orderedSteps, step, stepCount, stepNumber } = state;
    const isFirst = step === "signIn";
    const isLast = step === "firstSession" || step === "home";
    const contents = () => {
        switch (step) {
            case "signIn":
                return <SignIn state={state} />;
            case "promise":
                return <Promises />;
            case "role":
                return <Role key={state.beta.email} known={state.userRole} />;
            case "screenAccess":
                return <Screen state={state} />;
            case "microphone":
                return <Microphone state={state} />;
            case "home":
            case "firstSession":
                return <FirstSession state={state} />;
        }
    };
    return (
        <Panel
            label={text("onboarding")}
            width={isLast ? 560 : 380}
            height="window"
            class={isFirst ? "onboarding low" : "onboarding"}
        >
            <header class="head" data-drag>
                {isFirst ? (
                    <span class="line strong brand">
                        <Frond state="ready" />
                        {text("quillfern")}
                    </span>
                ) : (
                    <Steps
                        label={text("bar.step", { number: stepNumber, count: stepCount })}
                        statuses={orderedSteps.map((_, index) => {
                            if (index === stepNumber - 1) return "active";
                            return index < stepNumber ? "done" : "pending";
                        })}
                    />
                )}
                <span class="grow" />
                <Tool icon="close" label={text("close")} onClick={() => post("close")} />
            </header>
            {contents()}
        </Panel>
    );
}
