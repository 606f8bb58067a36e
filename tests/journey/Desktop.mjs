import { execFile, spawn } from "node:child_process";
import { readdir, readFile, readlink } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";

const run = promisify(execFile);

// Asks until the answer is neither false nor nothing.
export async function until(what, ask, seconds = 60) {
    const end = Date.now() + seconds * 1000;
    for (;;) {
        const answer = await ask();
        if (answer) return answer;
        if (Date.now() > end) throw new Error(`Waited ${seconds} s for ${what}`);
        await sleep(30);
    }
}

// A screen, a window manager, a compositor, a tray and a sound server for one test. Expects a home
// folder of its own, by which it knows every program that was started on it, by whomever.
export class Desktop {
    #processes = [];
    #earlier;

    static async open() {
        const desktop = new Desktop();
        try {
            await desktop.#start();
        } catch (error) {
            await desktop.close();
            throw error;
        }
        return desktop;
    }

    async #start() {
        this.#earlier = (await this.processes()).map(({ id }) => id);
        for (const name of Object.keys(process.env))
            if (/^(QUILLFERN|SUPABASE|GEMINI|OPENAI)_/.test(name)) delete process.env[name];
        Object.assign(process.env, { LANG: "C.UTF-8", LANGUAGE: "en", XDG_CURRENT_DESKTOP: "X-Generic" });

        const screen = ["-screen", "0", "1440x900x24", "-nolisten", "tcp", "-noreset", "-r"]; // no key repeats itself
        const display = this.start("Xvfb", ["-displayfd", "1", ...screen]);
        process.env.DISPLAY = `:${(await display.said(/^(\d+)\n/m))[1]}`;
        await this.#startWindowManager();
        this.start("trayer", ["--edge", "top", "--align", "right", "--widthtype", "request", "--height", "24"]);
        await this.#startSound();
    }

    // Another desktop by hand: WINDOW_MANAGER=kwin_x11 COMPOSITOR=off
    async #startWindowManager() {
        const name = process.env.WINDOW_MANAGER ?? "openbox";
        const compositor = process.env.COMPOSITOR ?? "on";
        const options = { openbox: ["--sm-disable"], xfwm4: [`--compositor=${compositor}`], mutter: ["--x11"] };
        this.start(name, options[name]);
        await until(name, () =>
            run("xprop", ["-root", "_NET_SUPPORTING_WM_CHECK"]).then(({ stdout }) => stdout.includes("0x")));
        if (compositor === "on" && ["openbox", "i3"].includes(name))
            this.start("picom", ["--backend", "xrender", "--config", "/dev/null"]);
    }

    // What is played to the room is heard by the microphone.
    async #startSound() {
        const socket = `${process.env.HOME}/sound`;
        const modules = [
            "module-null-sink sink_name=speaker norewinds=1",
            "module-null-sink sink_name=room norewinds=1",
            "module-remap-source source_name=microphone master=room.monitor",
            `module-native-protocol-unix auth-anonymous=1 socket=${socket}`,
        ];
        this.start("../support/sound-server", [
            ...["-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no", "--disable-shm=yes"],
            ...modules.flatMap((module) => ["-L", module]),
        ]);
        process.env.PULSE_SERVER = `unix:${socket}`;
        await until("the sound server", () =>
            run("pactl", ["set-default-source", "microphone"]).then(() => true, () => false));
        await run("pactl", ["set-default-sink", "speaker"]);
    }

    // Tells it as XScreenSaver does.
    setLocked(isLocked) {
        const status = "_SCREENSAVER_STATUS";
        return run("xprop", ["-root", "-f", status, "32i", "-set", status, isLocked ? "483,1,0" : "0,2,0"]);
    }

    // Shows the display's own screen saver, as when nobody has touched anything for a while. Returns
    // how to ask whether it has gone.
    async fallAsleep() {
        const below = () => run("xdotool", ["getmouselocation"]).then(({ stdout }) => stdout);
        await run("xset", ["s", "noblank", "s", "activate"]);
        const saver = await below();
        return async () => (await below()) !== saver;
    }

    // Lets everybody finish first, and a moment longer: the echo of an answer is kept out.
    async say(words) {
        await this.silence();
        await this.interrupt(words);
    }

    // Speaks at once, whoever else does.
    async interrupt(words) {
        const file = `${process.env.HOME}/speech.wav`;
        await run("flite", ["-voice", "slt", "-t", words, "-o", file]);
        await run("paplay", ["--device=room", file]);
    }

    // Waits until the loudspeaker has been quiet for a moment.
    async silence(seconds = 1.5) {
        const rate = 8000;
        const format = ["--raw", "--format=u8", "--channels=1", `--rate=${rate}`];
        const ear = spawn("parec", ["--device=speaker.monitor", ...format]);
        let quiet = 0;
        for await (const samples of ear.stdout) {
            const isLoud = samples.some((sample) => Math.abs(sample - 128) > 2);
            quiet = isLoud ? 0 : quiet + samples.length;
            if (quiet > seconds * rate) break;
        }
        ear.kill();
    }

    // Waits until the only icon is there.
    async clickTrayIcon() {
        const search = ["search", "--onlyvisible", "--name", "^panel$"];
        await until("the tray icon", async () =>
            (await run("xdotool", [...search, "getwindowgeometry"])).stdout.includes("24x24"));
        await run("xdotool", [...search, "mousemove", "--window", "%1", "12", "12", "click", "1"]);
    }

    start(command, options = []) {
        const program = new Program(command, options);
        this.#processes.push(program);
        return program;
    }

    // All that run with this home folder, but for those that were there before.
    async processes() {
        const found = await Promise.all(
            (await readdir("/proc")).filter((name) => /^\d+$/.test(name)).map(async (id) => {
                try {
                    const environment = await readFile(`/proc/${id}/environ`, "utf8");
                    if (!environment.split("\0").includes(`HOME=${process.env.HOME}`)) return null;
                    return { id: Number(id), program: await readlink(`/proc/${id}/exe`) };
                } catch {
                    return null; // it has ended, or belongs to somebody else
                }
            }),
        );
        return found.filter((each) => each && !this.#earlier?.includes(each.id));
    }

    async close() {
        for (const program of this.#processes.reverse()) await program.end();
        await until("everything to end", async () => {
            const left = await this.processes();
            for (const { id } of left) {
                try {
                    process.kill(id, "SIGKILL");
                } catch {
                    // it was quicker
                }
            }
            return !left.length;
        });
    }
}

class Program {
    output = "";
    #process;
    ended;

    constructor(command, options) {
        this.name = command;
        this.#process = spawn(command, options, { stdio: ["ignore", "pipe", "pipe"] });
        for (const stream of [this.#process.stdout, this.#process.stderr])
            stream.setEncoding("utf8").on("data", (text) => (this.output += text));
        this.ended = new Promise((resolve) => {
            this.#process.on("error", (error) => resolve(error.message));
            this.#process.on("exit", (code, signal) => resolve(signal ?? code));
        });
        this.ended.then(() => (this.hasEnded = true));
    }

    // Waits until the program has printed something like that.
    said(pattern) {
        return until(`${this.name} to say ${pattern}`, () => {
            const match = this.output.match(pattern);
            if (!match && this.hasEnded) throw new Error(`${this.name} has ended:\n${this.output}`);
            return match;
        });
    }

    async end() {
        this.#process.kill();
        const patience = sleep(10_000, null, { ref: false }).then(() => this.#process.kill("SIGKILL"));
        await Promise.race([this.ended, patience]);
    }
}
