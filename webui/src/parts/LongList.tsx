import type { ComponentChildren, JSX } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { rowsInView } from "./rowsInView";

interface LongListProps<Item extends { id: string }> {
    label: string;
    items: Item[];
    selected: number;
    // Moved to by the keyboard, or clicked.
    onSelect: (index: number) => void;
    // Clicked, or Enter pressed.
    onChoose?: (item: Item) => void;
    // The contents of one row. All rows are equally high.
    children: (item: Item) => ComponentChildren;
}

// A list of any length, of which only the rows in view are there. One tab stop; the arrow keys move
// within it.
export function LongList<Item extends { id: string }>(props: LongListProps<Item>) {
    const { label, items, selected, onSelect, onChoose, children } = props;
    const place = useRef<HTMLDivElement>(null);
    const [rowHeight, setRowHeight] = useState(50);
    const [view, setView] = useState({ top: 0, height: 600 });

    const look = () => {
        const { scrollTop, clientHeight: height } = place.current!;
        const top = scrollTop - (scrollTop % rowHeight); // the same rows stay as they are
        setView((last) => (last.top === top && last.height === height ? last : { top, height }));
    };
    const reveal = (index: number) => {
        const { scrollTop, clientHeight } = place.current!;
        const top = index * rowHeight;
        const lowest = top + rowHeight + 14 - clientHeight; // the lower end fades out
        place.current!.scrollTop = Math.max(Math.min(scrollTop, top), lowest);
    };
    useLayoutEffect(() => {
        reveal(selected);
        look();
    }, []);
    useLayoutEffect(() => {
        const height = place.current!.querySelector<HTMLElement>("[role=option]")?.offsetHeight;
        if (height) setRowHeight(height);
    });

    const select = (index: number) => {
        reveal(index);
        onSelect(index);
    };
    const onKeyDown = (event: JSX.TargetedKeyboardEvent<HTMLElement>) => {
        const page = Math.max(1, Math.floor(view.height / rowHeight) - 1);
        const steps: Record<string, number> = {
            ArrowUp: -1,
            ArrowDown: 1,
            PageUp: -page,
            PageDown: page,
            Home: -items.length,
            End: items.length,
        };
        const step = steps[event.key];
        if (step) select(Math.min(Math.max(selected + step, 0), items.length - 1));
        else if (event.key === "Enter" || event.key === " ") onChoose?.(items[selected]!);
        else return;
        event.preventDefault();
    };

    const idOf = (index: number) => `row-${items[index]?.id}`;
    return (
        <div
            ref={place}
            class="scroll long-list"
            role="listbox"
            aria-label={label}
            tabIndex={0}
            aria-activedescendant={idOf(selected)}
            onKeyDown={onKeyDown}
            onScroll={look}
        >
            <div role="presentation" style={{ height: items.length * rowHeight }}>
                {rowsInView(view, rowHeight, items.length, selected).map((index) => {
                    const item = items[index]!;
                    return (
                        <div
                            key={item.id}
                            id={idOf(index)}
                            class="row"
                            role="option"
                            aria-selected={index === selected}
                            aria-posinset={index + 1}
                            aria-setsize={items.length}
                            style={{ top: index * rowHeight }}
                            onClick={() => {
                                onSelect(index);
                                onChoose?.(item);
                            }}
                        >
                            {children(item)}
                        </div>
                    );
                })}
            </div>
        </div>
    );
}
