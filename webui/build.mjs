// node build.mjs <folder>   builds the pages into the folder
// node build.mjs --serve    serves them for an ordinary browser, with a made-up native side
import { copyFile, mkdir, mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import * as esbuild from "esbuild";

const here = dirname(fileURLToPath(import.meta.url));
const serves = process.argv[2] === "--serve";
const folder = serves ? await mkdtemp(join(tmpdir(), "quillfern-webui-")) : process.argv[2];

const options = {
    absWorkingDir: here,
    entryPoints: { panels: "src/main.tsx" },
    outdir: folder,
    bundle: true,
    format: "esm",
    target: "chrome102",
    jsx: "automatic",
    jsxImportSource: "preact",
    minify: !serves,
    sourcemap: serves && "inline",
    inject: serves ? ["dev/native.ts"] : [],
    logLevel: "warning",
};

await mkdir(folder, { recursive: true });
await copyFile(join(here, "src/index.html"), join(folder, "index.html"));
if (serves) {
    const context = await esbuild.context(options);
    await context.watch();
    const { port } = await context.serve({ servedir: folder, host: "127.0.0.1" });
    console.log(`http://127.0.0.1:${port}/?surface=sample&theme=dark&locale=zh-Hant-TW`);
} else {
    await esbuild.build(options);
}
