import { Microphone } from "../bar/Microphone";
import { isRunning } from "../bar/shown";
import type { BarMenuState } from "../bar/state";
import { useBarState } from "../bar/useBarState";
import { post } from "../native";
import { Button, Segments } from "../parts/Controls";
import { Panel } from "../parts/Panel";
import { text } from "../texts";

// The strip above the expanded bar.
export function AdaptiveBarMenu() {
    const state = useBarState<BarMenuState>("adaptiveBarMenu/state");
    if (!state) return null;
    const { layout, listening, liveStatus, selectedSurface, statusText, tabs } = state;
    const isEnding = isRunning(liveStatus) || liveStatus.status === "stopping";
    return (
        <Panel label={text("bar.strip")} width={layout.width} height="window" class="small-bar strip" isHandle>
            <Segments
                label={text("bar.strip")}
                kind="tabs"
                options={tabs.map(({ id, labelText, hasUnreadUpdate }) => ({
                    value: id,
                    label: labelText,
                    hasNews: hasUnreadUpdate,
                }))}
                selected={selectedSurface}
                onSelect={(surface) => post("selectSurface", { surface })}
            />
            <p class="small grow one-line" role="status" title={statusText}>
                {statusText}
            </p>
            {listening.isVisible && <Microphone listening={listening} />}
            <Button
                look={isEnding ? "compact ends" : "compact"}
                disabled={!liveStatus.isEnabled}
                onClick={() => post("toggleLiveSession")}
            >
                {text(isEnding ? "bar.end" : "bar.start")}
            </Button>
        </Panel>
    );
}
