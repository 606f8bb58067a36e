import { chmod, mkdir, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { execFile } from "node:child_process";
import { dirname } from "node:path";
import { promisify } from "node:util";

export function freePort() {
    return new Promise((resolve) => {
        const server = createServer().listen(0, "127.0.0.1", () => {
            const { port } = server.address();
            server.close(() => resolve(port));
        });
    });
}

async function write(name, content) {
    const path = `${process.env.HOME}/${name}`;
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, content);
    return path;
}

// Makes Chromium the desktop's browser. Returns the port by which its pages are found. Pages of
// `origin` may open the program's links without a question to the user.
export async function makeBrowser(origin) {
    const port = await freePort();
    const allowed = { [origin]: { quillfern: true } };
    await write("profile/Default/Preferences",
        JSON.stringify({ protocol_handler: { allowed_origin_protocol_pairs: allowed } }));
    // Its sandbox works neither for root nor in many containers.
    const command = await write("browser", `#!/bin/sh
exec chromium --no-sandbox --user-data-dir="$HOME/profile" --no-first-run --disable-gpu --password-store=basic \\
    --remote-debugging-port=${port} "$@"
`);
    await chmod(command, 0o700);
    await write(".local/share/applications/browser.desktop",
        `[Desktop Entry]\nType=Application\nName=Browser\nExec=${command} %u\n`);
    await promisify(execFile)("xdg-mime", ["default", "browser.desktop", "x-scheme-handler/http"]);
    return port;
}
