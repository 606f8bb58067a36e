import type { ComponentChildren } from "preact";
import { Segments } from "../parts/Controls";

export function Section({ title, children }: { title: string; children: ComponentChildren }) {
    return (
        <section aria-label={title}>
            <h2 class="strong">{title}</h2>
            {children}
        </section>
    );
}

export function Setting({ name, children }: { name: string; children: ComponentChildren }) {
    return (
        <div class="row">
            <span class="grow reading">{name}</span>
            {children}
        </div>
    );
}

interface ChoiceProps<Value extends string> {
    name: string;
    options: { value: Value; label: string }[];
    selected: Value;
    onSelect: (value: Value) => void;
}

export function Choice<Value extends string>({ name, ...choice }: ChoiceProps<Value>) {
    return (
        <Setting name={name}>
            <Segments label={name} kind="choice" {...choice} />
        </Setting>
    );
}
