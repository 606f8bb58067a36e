import { useDraft } from "../companion/draft";
import { Home } from "../companion/Home";
import { Settings } from "../companion/Settings";
import type { CompanionState } from "../companion/state";
import { post } from "../native";
import { usePageState } from "../pageState";
import { Button, Tool } from "../parts/Controls";
import { Head, Panel, Scroll } from "../parts/Panel";
import { text } from "../texts";
import { useWantedHeight } from "../wantedHeight";

// Higher than this, the page scrolls.
const tallest = 620;

const close = () => post("companion/close");

// The panel below the tray icon. It goes home whenever it is hidden.
export function Companion() {
    const state = usePageState<CompanionState>("companion/state", "companion/panelDidHide");
    const instructions = useDraft(state);
    useWantedHeight(tallest);
    if (!state) return null;

    if (state.page === "home")
        return (
            <Panel label={text("quillfern")} width={320} height="window">
                <Head title={text("quillfern")} onClose={close}>
                    {/* Those who have no mouse can't reach the bar otherwise. */}
                    {(state.beta.isGoogleSignedIn || state.session.isAdaptiveBarVisible) && (
                        <Button
                            look="compact only-focused"
                            onClick={() => post("companion/enterAdaptiveBar")}
                        >
                            {text("companion.toBar")}
                        </Button>
                    )}
                    <Tool
                        icon="settings"
                        label={text("settings")}
                        onClick={() => post("companion/openSettingsPage")}
                    />
                </Head>
                <Scroll key="home" label={text("quillfern")} class="body">
                    <Home state={state} />
                </Scroll>
            </Panel>
        );

    return (
        <Panel label={text("settings")} width={320} height="window">
            <Head title={text("settings")} onBack={() => post("companion/back")} onClose={close} />
            <Settings state={state} instructions={instructions} />
        </Panel>
    );
}
