import type { ComponentChildren } from "preact";
import { post } from "../native";
import { Button } from "../parts/Controls";
import { Frond, type FrondState } from "../parts/Marks";
import { text } from "../texts";

interface StatusProps {
    frond: FrondState;
    title: string;
    children: ComponentChildren;
}

export function Status({ frond, title, children }: StatusProps) {
    return (
        <section class="line status" role="status">
            <Frond state={frond} size={36} />
            <div class="grow">
                <p class="title">{title}</p>
                <p class="small">{children}</p>
            </div>
        </section>
    );
}

export function ShowBar({ look }: { look: string }) {
    return (
        <Button look={look} icon="window" onClick={() => post("companion/showAdaptiveBar")}>
            {text("companion.showBar")}
        </Button>
    );
}
