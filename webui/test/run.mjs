// Bundles the tests, which import the pages' TypeScript, and runs them.
import { spawnSync } from "node:child_process";
import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import * as esbuild from "esbuild";

const here = dirname(fileURLToPath(import.meta.url));
const folder = await mkdtemp(join(tmpdir(), "quillfern-webui-test-"));
const names = (await readdir(here)).filter((name) => name.endsWith(".test.mjs"));
await esbuild.build({
    absWorkingDir: here,
    entryPoints: names,
    outdir: folder,
    outExtension: { ".js": ".mjs" },
    bundle: true,
    format: "esm",
    platform: "node",
    jsx: "automatic",
    jsxImportSource: "preact",
    banner: { js: "globalThis.window ??= {};" }, // which native.ts writes to
    logLevel: "warning",
});
const files = names.map((name) => join(folder, name));
const { status } = spawnSync(process.execPath, ["--test", ...files], { stdio: "inherit" });
await rm(folder, { recursive: true });
process.exit(status ?? 1);
