import assert from "node:assert/strict";
import { test } from "node:test";
import en from "../src/texts/en.json";
import zh from "../src/texts/zh-Hant-TW.json";

const places = (text) => (text.match(/\{\w+\}/g) ?? []).sort();

test("both languages have the same texts with the same places", () => {
    assert.deepEqual(Object.keys(zh).sort(), Object.keys(en).sort());
    for (const key of Object.keys(en)) assert.deepEqual(places(zh[key]), places(en[key]), key);
});
