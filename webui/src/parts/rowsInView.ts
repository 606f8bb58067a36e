const spare = 5;

// The rows of a long list that have to be there: those in view, a few around them, and the selected
// one, which a screen reader looks for wherever it is.
export function rowsInView(
    view: { top: number; height: number },
    rowHeight: number,
    count: number,
    selected: number,
): number[] {
    const first = Math.max(0, Math.floor(view.top / rowHeight) - spare);
    const end = Math.min(count, Math.ceil((view.top + view.height) / rowHeight) + spare);
    const rows = Array.from({ length: Math.max(0, end - first) }, (_, index) => first + index);
    if (selected < count && (selected < first || selected >= end)) rows.push(selected);
    return rows;
}
