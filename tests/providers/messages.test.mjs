// Has the tests of all that speaks to a provider write down what they send, and compares each
// message with the types of the provider's own package.
import assert from "node:assert/strict";
import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

const here = fileURLToPath(new URL(".", import.meta.url));

const kinds = [
    [/BidiGenerateContent/, "GeminiLive"],
    [/\/auth_tokens$/, "GeminiToken"],
    [/:generateContent$/, "GeminiQuestion"],
    [/^\/v1\/realtime$/, "OpenAILive"],
    [/\/client_secrets$/, "OpenAISecret"],
    [/^\/v1\/responses$/, "OpenAIQuestion"],
];

// Gemini reads a name with underscores like the one without.
const named = (text) => text.replaceAll('"inline_data":', '"inlineData":').replaceAll('"mime_type":', '"mimeType":');

test("messages have the providers' types", () => {
    const folder = mkdtempSync(join(here, "sent-"));
    try {
        const file = join(folder, "messages");
        // Conversations with the local service are no messages to a provider.
        for (const program of process.env.TEST_PROGRAMS.split(":"))
            execFileSync(program, ["--gtest_brief=1", "--gtest_filter=-Live*"], {
                env: { ...process.env, PROVIDER_MESSAGES: file },
                stdio: ["ignore", "ignore", "pipe"],
            });
        const constants = new Set();
        const seen = new Set();
        for (const line of readFileSync(file, "utf8").trim().split("\n")) {
            const { path, message } = JSON.parse(line);
            const kind = kinds.find(([pattern]) => pattern.test(path))?.[1];
            assert.ok(kind, `Nobody knows what is sent to ${path}`);
            seen.add(kind);
            constants.add(`: Types.${kind} = ${named(JSON.stringify(message))};`);
        }
        assert.deepEqual([...seen].sort(), kinds.map(([, kind]) => kind).sort());

        const lines = [...constants].map((constant, index) => `export const sent${index}${constant}`);
        const source = join(folder, "sent.ts");
        writeFileSync(source, ['import type * as Types from "../types";', ...lines].join("\n"));
        const compiler = join(here, "node_modules/typescript/bin/tsc");
        const options = "--noEmit --strict --skipLibCheck --target ES2022 --module ESNext --moduleResolution Bundler";
        const checked = spawnSync(process.execPath, [compiler, ...options.split(" "), source], {
            encoding: "utf8",
        });
        assert.equal(checked.status, 0, checked.stdout);
        console.log(`${lines.length} different messages`);
    } finally {
        rmSync(folder, { recursive: true });
    }
});
