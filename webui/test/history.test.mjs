import assert from "node:assert/strict";
import { test } from "node:test";
import { selectedIndex } from "../src/history/Halves";
import { rowsInView } from "../src/parts/rowsInView";

test("a long list holds only the rows in view and the selected one", () => {
    const view = { top: 5000, height: 500 };
    const rows = rowsInView(view, 50, 10_000, 9_999);
    assert.equal(rows[0], 95);
    assert.equal(rows.at(-2), 114);
    assert.equal(rows.at(-1), 9_999);
    assert.deepEqual(rowsInView(view, 50, 3, 1), [1]); // it was longer a moment ago
    assert.deepEqual(rowsInView({ top: 0, height: 500 }, 50, 3, 1), [0, 1, 2]);
});

test("the selection stays with its entry, and moves on when that is deleted", () => {
    const items = ["a", "b", "c"].map((id) => ({ id, isCurrent: id === "b" }));
    assert.equal(selectedIndex(items, null), 1);
    assert.equal(selectedIndex([{ id: "new" }, ...items], { id: "c", index: 2 }), 3);
    assert.equal(selectedIndex(items, { id: "deleted", index: 1 }), 1);
    assert.equal(selectedIndex(items, { id: "deleted", index: 3 }), 2);
});
