import { post } from "../native";
import { Tool } from "../parts/Controls";
import { text } from "../texts";
import type { Listening } from "./state";

// Hands-free, the whole session pauses; else only the microphone is closed.
export function Microphone({ listening }: { listening: Listening }) {
    const isActive =
        listening.isEnabled &&
        (listening.mode === "handsFree" ? !listening.isLivePaused : !listening.isMicrophoneMuted);
    const deed = text(isActive ? "bar.mute" : "bar.unmute");
    return (
        <Tool
            icon={isActive ? "mic" : "mic-off"}
            label={text("bar.microphone")}
            title={listening.isEnabled ? deed : text("bar.noMicrophone")}
            aria-pressed={isActive}
            disabled={!listening.isEnabled}
            onClick={() => post("setListeningActive", { isActive: !isActive })}
        />
    );
}
