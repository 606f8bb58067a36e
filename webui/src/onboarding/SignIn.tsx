import { post } from "../native";
import { Button } from "../parts/Controls";
import { Frond } from "../parts/Marks";
import { Notice } from "../parts/Messages";
import { text } from "../texts";
import { Continue, Page } from "./Page";
import type { OnboardingState } from "./state";

export function SignIn({ state: { beta, canMoveForward } }: { state: OnboardingState }) {
    if (beta.isValidating)
        return (
            <Page
                title={text("signIn.waiting")}
                words={text("signIn.waiting.words")}
                foot={
                    <>
                        <Button onClick={() => post("cancelSignIn")}>{text("cancel")}</Button>
                        <span class="grow" />
                        <Frond state="thinking" />
                    </>
                }
            />
        );
    if (beta.isGoogleSignedIn)
        return (
            <Page
                title={text("onboarding.signedIn")}
                words={beta.email}
                foot={
                    <>
                        <Quit />
                        <span class="grow" />
                        <Continue isEnabled={canMoveForward} />
                    </>
                }
            />
        );
    return (
        <Page
            title={text("onboarding.signIn")}
            words={beta.errorMessage ? null : text("onboarding.signIn.words")}
            foot={
                <>
                    <Quit />
                    <Button look="main wide" onClick={() => post("startSignIn")}>
                        {text("signIn")}
                    </Button>
                </>
            }
        >
            {beta.errorMessage && (
                <Notice isFailure>
                    <p class="reading">{beta.errorMessage}</p>
                </Notice>
            )}
        </Page>
    );
}

// The settings have it, too, but open only when the first windows are done.
function Quit() {
    return (
        <Button look="plain" onClick={() => post("quit")}>
            {text("settings.quit")}
        </Button>
    );
}
