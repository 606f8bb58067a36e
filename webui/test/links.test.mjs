import assert from "node:assert/strict";
import { test } from "node:test";
import { splitAtAddresses } from "../src/parts/WebLink";

test("web addresses are found in what was said", () => {
    for (const [words, address] of [
        ["See https://example.org/a?b=1&c=2#d.", "https://example.org/a?b=1&c=2#d"],
        ["(http://example.org/a_b)", "http://example.org/a_b"],
        ["請看https://example.org/a，謝謝", "https://example.org/a"],
        ["javascript:alert(1) and HTTPS://example.org", undefined],
    ]) {
        const parts = splitAtAddresses(words);
        assert.equal(parts[1], address);
        assert.equal(parts.join(""), words);
    }
});
