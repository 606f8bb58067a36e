import type { ComponentChildren } from "preact";
import { useRef, useState } from "preact/hooks";
import { Button } from "../parts/Controls";
import { AskFirst, Empty } from "../parts/Messages";
import { LongList } from "../parts/LongList";
import { Scroll } from "../parts/Panel";
import { text } from "../texts";

export interface TabProps<Section> {
    section: Section;
    // The control that changes between the three lists.
    tabs: ComponentChildren;
    // Tells that something has been done.
    onDone: (news: string) => void;
}

interface Entry {
    id: string;
    titleText: string;
    metadataText: string;
    isCurrent?: boolean;
}

interface Selection {
    id: string;
    index: number;
}

interface HalvesProps<Item extends Entry> {
    tabs: ComponentChildren;
    label: string;
    statusText: string;
    items: Item[];
    onChoose?: (item: Item) => void;
    // What an empty list says below its status text.
    emptyWords: string;
    // The button that makes a new one.
    create?: ComponentChildren;
    // Deletes all; only where that is allowed.
    onClear?: () => void;
    children: (item: Item) => ComponentChildren;
}

// The list on the left, and what the selected entry holds on the right.
export function Halves<Item extends Entry>(props: HalvesProps<Item>) {
    const { tabs, label, statusText, items, onChoose, emptyWords, create, onClear, children } =
        props;
    const [selection, setSelection] = useState<Selection | null>(null);
    const shown = useRef<Selection | null>(null);
    const details = useRef<HTMLElement>(null);
    // Another entry may become the current one while somebody types this one's title.
    const isNaming = Boolean(details.current?.querySelector("input"));
    if (!items.length)
        return (
            <>
                <div class="stack finder alone">{tabs}</div>
                <Empty title={statusText} words={emptyWords}>
                    {create}
                </Empty>
            </>
        );

    const selected = selectedIndex(items, selection ?? (isNaming ? shown.current : null));
    const item = items[selected]!;
    shown.current = { id: item.id, index: selected };
    return (
        <div class="halves">
            <section aria-label={label}>
                <div class="stack finder">
                    {tabs}
                    <p class="small" role="status">
                        {statusText}
                    </p>
                </div>
                <LongList
                    label={label}
                    items={items}
                    selected={selected}
                    onSelect={(index) => setSelection({ id: items[index]!.id, index })}
                    onChoose={onChoose}
                >
                    {(each) => (
                        <>
                            <span class="grow">
                                <span
                                    class={
                                        each === item ? "strong one-line block" : "one-line block"
                                    }
                                    title={each.titleText}
                                >
                                    {each.titleText}
                                </span>
                                <span class="small one-line block">{each.metadataText}</span>
                            </span>
                            {each.isCurrent && <Current />}
                        </>
                    )}
                </LongList>
                {(create || onClear) && (
                    <footer class="foot">
                        {create}
                        {onClear && (
                            <AskFirst
                                question={text("history.deleteAll.question")}
                                yes={text("delete")}
                                onYes={onClear}
                            >
                                {(ask) => (
                                    <Button look="plain ends" onClick={ask}>
                                        {text("history.deleteAll")}
                                    </Button>
                                )}
                            </AskFirst>
                        )}
                    </footer>
                )}
            </section>
            <article key={item.id} ref={details} aria-label={item.titleText}>
                <Scroll label={item.titleText} class="stack details">
                    {children(item)}
                </Scroll>
            </article>
        </div>
    );
}

// What was selected; after it has been deleted, what took its place; at first the current one.
export function selectedIndex(items: Entry[], selection: Selection | null): number {
    if (!selection)
        return Math.max(
            0,
            items.findIndex(({ isCurrent }) => isCurrent),
        );
    const index = items.findIndex(({ id }) => id === selection.id);
    return index >= 0 ? index : Math.min(selection.index, items.length - 1);
}

export function Current() {
    return (
        <span data-status="active" title={text("history.current")}>
            <i class="leaf" />
            <span class="only-heard">{text("history.current")}</span>
        </span>
    );
}
