import { post } from "../native";
import { Tool } from "../parts/Controls";
import { text } from "../texts";
import type { Listening } from "./state";

// Hands-free, the whole session pauses; else only the microphone is closed.
export function Microphone({ listening }: { listening: Listening }) {
    const isActive =
        listening.mode === "handsFree" ? !listening.isLivePaused : !listening.isMicrophoneMuted;
    return (
        <Tool
            icon={isActive ? "mic" : "mic-off"}
            label={text("bar.microphone")}
            title={text(isActive ? "bar.mute" : "bar.unmute")}
            aria-pressed={isActive}
            disabled={!listening.isEnabled}
            onClick={() => post("setListeningActive", { isActive: !isActive })}
        />
    );
}
