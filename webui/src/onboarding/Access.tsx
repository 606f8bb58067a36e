import { post } from "../native";
import { Button } from "../parts/Controls";
import { WithKeys } from "../parts/Keys";
import { Notice } from "../parts/Messages";
import { Permission } from "../parts/Permission";
import { text } from "../texts";
import { BackAndContinue, Page } from "./Page";
import type { OnboardingState } from "./state";

const ask = (kind: string) => () => post("requestPermission", { kind });

export function Screen({ state }: { state: OnboardingState }) {
    const { canMoveForward, permissions } = state;
    return (
        <Page
            title={text("onboarding.screen")}
            words={text("onboarding.screen.words")}
            foot={<BackAndContinue isEnabled={canMoveForward} />}
        >
            <div>
                <Permission
                    icon="screen"
                    name={text("onboarding.screen.share")}
                    detail={text("onboarding.screen.share.words")}
                    isGranted={permissions.screenRecording}
                    action={text("allow")}
                    onAsk={ask("screenRecording")}
                />
                <Permission
                    icon="window"
                    name={text("onboarding.screen.read")}
                    detail={text("onboarding.screen.read.words")}
                    isGranted={permissions.screenContent}
                    action={text("allow")}
                    isWaiting={permissions.isRequestingScreenContent}
                    onAsk={ask("screenContent")}
                />
            </div>
            {permissions.showsScreenRecordingRelaunchPrompt && (
                <Notice icon="again">
                    <div class="stack link">
                        <p>{text("onboarding.restart.words")}</p>
                        <Button look="compact start" onClick={() => post("quitAndReopen")}>
                            {text("onboarding.restart")}
                        </Button>
                    </div>
                </Notice>
            )}
        </Page>
    );
}

export function Microphone({ state }: { state: OnboardingState }) {
    const { canMoveForward, permissions } = state;
    return (
        <Page
            title={text("onboarding.microphone")}
            words={<WithKeys words={text("onboarding.microphone.words")} names={state.talkKeys} />}
            foot={<BackAndContinue isEnabled={canMoveForward} />}
        >
            <div>
                <Permission
                    icon="mic"
                    name={text("permission.microphone")}
                    isGranted={permissions.microphone}
                    action={permissions.microphoneButtonTitle}
                    onAsk={ask("microphone")}
                />
                <Permission
                    icon="keyboard"
                    name={text("onboarding.shortcuts")}
                    isGranted={permissions.accessibility}
                    action={text("allow")}
                    onAsk={ask("accessibility")}
                />
            </div>
        </Page>
    );
}
