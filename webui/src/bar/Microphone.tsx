import { post } from "../native";
import { Tool } from "../parts/Controls";
import { text } from "../texts";
import type { Listening } from "./state";

// Hands-free, the whole session pauses; else only the microphone is closed.
export function Microphone({ listening }: { listening: Listening }) {
    const pauses = listening.isEnabled && listening.mode === "handsFree";
    const isActive =
        listening.isEnabled && !(pauses ? listening.isLivePaused : listening.isMicrophoneMuted);
    const deed = pauses
        ? text(isActive ? "pause" : "resume")
        : text(isActive ? "bar.mute" : "bar.unmute");
    return (
        <Tool
            icon={isActive ? "mic" : "mic-off"}
            label={pauses ? deed : text("bar.microphone")}
            title={listening.isEnabled ? deed : text("bar.noMicrophone")}
            aria-pressed={pauses ? undefined : isActive}
            disabled={!listening.isEnabled}
            onClick={() => post("setListeningActive", { isActive: !isActive })}
        />
    );
}
