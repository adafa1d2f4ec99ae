import { type ChildProcess, spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser, BrowserContext, LaunchOptions, Page } from "playwright-core";
import type { Build } from "#build";
import { findChromium, staysAwake } from "#host/browser.ts";
import { InstalledBuilds } from "#host/installer/installed-builds.ts";
import { writeRunning } from "#host/running.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { Disk } from "./disk.ts";
import { makeLocatorsPatient } from "./patient-locators.ts";
import { preloads } from "./running/preloads.ts";

/** The headless shell opens a page in half the time. Any other Chromium works too. */
export const bareChromium = "/usr/bin/chromium-headless-shell";

export function chromiumOptions(): LaunchOptions {
  const program =
    process.env.VELMURA_BROWSER ?? (existsSync(bareChromium) ? bareChromium : findChromium()) ?? "";
  const quiet = ["--disable-quic", "--disable-background-networking"];
  const microphone = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
  const calls = ["--allow-loopback-in-peer-connection"];
  return {
    executablePath: program,
    args: [...quiet, ...staysAwake, ...microphone, ...calls],
    // They take room, as they do for most people.
    ignoreDefaultArgs: ["--hide-scrollbars"],
  };
}

/** Only a host that the launcher has started installs updates, but a test can't kill or freeze that one. */
export type Entry = "host" | "launcher";

/** The built program as a user starts it, with the windows of a real browser. */
export class Velmura {
  #host: ChildProcess | undefined;
  #windows: BrowserContext[] = [];
  /** What went wrong in a window without anybody to handle it. */
  #faults: Error[] = [];

  private constructor(
    readonly folder: string,
    private readonly relay: string,
    private readonly browser: Browser,
    private readonly build: Partial<Build>,
    private readonly entry: Entry,
  ) {}

  static async start(
    relay: string,
    browser: Browser,
    build: Partial<Build> = {},
    entry: Entry = "host",
  ): Promise<Velmura> {
    const folder = await mkdtemp(join(tmpdir(), "velmura-window-"));
    // A port outside the system's own range, so that no other test takes it while this host is being restarted. Browsers
    // refuse 10080.
    const port = 11_000 + randomInt(19_000);
    await mkdir(join(folder, "support"));
    await writeRunning(folder, { usualPort: port, port });
    const velmura = new Velmura(folder, relay, browser, build, entry);
    await velmura.startHost();
    return velmura;
  }

  get pid(): number | undefined {
    return this.#host?.pid;
  }

  get disk(): Disk {
    return new Disk(this.folder);
  }

  /** The address, with its one-time ticket, for the first window. */
  address = "";

  async startHost(): Promise<void> {
    this.#host = this.#run();
    this.address = await printedAddress(this.#host);
  }

  /**
   * As when the user logs in: no window opens before one is asked for. Gives a function that waits until that happens, each time
   * anew, and gives the window's address.
   */
  async startAtLogin(): Promise<() => Promise<string>> {
    const browser = join(this.folder, "browser");
    const asked = join(this.folder, "asked.html");
    // It is given a private file that leads to the address.
    const script = `#!/bin/sh\nfor word; do case $word in --app=*) cp "\${word#--app=file://}" '${asked}';; esac; done`;
    await writeFile(browser, script, { mode: 0o700 });
    this.#host = this.#run(["--background"], { VELMURA_BROWSER: browser, DISPLAY: ":99" });
    await once(this.#host.stdout as NodeJS.ReadableStream, "data");
    return async () => {
      for (;;) {
        const text = await readFile(asked, "utf8").catch(() => "");
        const address = /http:[^"]+(?=")/.exec(text)?.[0];
        if (address) {
          await rm(asked);
          return address;
        }
        await sleep(100);
      }
    };
  }

  /** What happens when the user starts a program that is running already. */
  async startAgain(): Promise<string> {
    const second = this.#run();
    const [address] = await Promise.all([printedAddress(second), once(second, "exit")]);
    return address;
  }

  /** What happens when another program hands it a link or files. */
  async openWith(...opened: string[]): Promise<void> {
    await once(this.#run(["--no-open", "--", ...opened]), "exit");
  }

  #run(how = ["--no-open"], env: NodeJS.ProcessEnv = {}): ChildProcess {
    const testing = JSON.stringify(this.build);
    // Only the first start is told of the relay: the program keeps to it.
    const relay = this.#host ? [] : ["--relay", this.relay];
    const args = ["--testing", testing, "--data", this.folder, ...relay, ...how];
    const program = join(programFolder, `dist/node/${this.entry}.js`);
    // Measurements start the program too, and need it as users have it.
    const first = process.env.VITEST ? preloads : [];
    return spawn(process.execPath, [...first, program, ...args], {
      stdio: ["ignore", "pipe", "inherit"],
      // Never the desktop of whoever runs the tests.
      env: { ...process.env, DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(this.folder, "bus")}`, ...env },
    });
  }

  async open(address = this.address): Promise<Page> {
    const context = await this.browser.newContext({ viewport: { width: 900, height: 640 } });
    this.#windows.push(context);
    await context.addInitScript(ownClipboard);
    await context.addInitScript(withoutSpeechPacks);
    await context.addInitScript(watchFields);
    if (process.env.VELMURA_LATE_FRAMES) await context.addInitScript(drawLate);
    context.setDefaultTimeout(60_000);
    const page = await context.newPage();
    if (process.env.VELMURA_SLOW_WINDOWS) await slowDown(page, Number(process.env.VELMURA_SLOW_WINDOWS));
    page.on("pageerror", (error) => this.#faults.push(error));
    makeLocatorsPatient(page);
    // A busy machine takes its time; how long is up to the test.
    await page.goto(address, { timeout: 0 });
    return page;
  }

  async signal(signal: NodeJS.Signals): Promise<void> {
    this.#host?.kill(signal);
    if (signal !== "SIGSTOP" && signal !== "SIGCONT" && this.#host) await once(this.#host, "exit");
  }

  async stop(): Promise<void> {
    for (const window of this.#windows) await window.close();
    if (this.#host?.exitCode === null && this.#host.signalCode === null) await this.signal("SIGTERM");
    await rm(this.folder, { recursive: true });
    await rm(new InstalledBuilds(this.folder).folder, { recursive: true, force: true });
    if (this.#faults.length > 0) throw new AggregateError(this.#faults, "faults that nobody handled");
  }
}

/** The browser has one clipboard for all its windows, and tests that run side by side would read each other's. */
function ownClipboard(): void {
  let kept = "";
  Object.assign(navigator.clipboard ?? {}, {
    readText: async () => kept,
    async writeText(text: string) {
      kept = text;
    },
  });
}

/** A browser writes what is typed into its own files, in the clear, unless the field says "off". Passwords are safe from that. */
function watchFields(): void {
  addEventListener("input", ({ target }) => {
    const field = target as HTMLInputElement;
    if (/^(text|textarea|search)$/.test(field.type) && field.autocomplete !== "off")
      throw new Error(`the browser keeps what is typed here: ${field.outerHTML.slice(0, 200)}`);
  });
}

/** In the headless shell, the page ends when it asks for one. */
function withoutSpeechPacks(): void {
  const { SpeechRecognition } = globalThis as { SpeechRecognition?: { available?: unknown } };
  delete SpeechRecognition?.available;
}

/** Has the page compute as on a computer that is so many times slower. */
async function slowDown(page: Page, rate: number): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Emulation.setCPUThrottlingRate", { rate });
}

/** Delays every frame, so that a test which doesn't wait for the window fails each time, and not once in a hundred. */
export function drawLate(): void {
  const { cancelAnimationFrame, requestAnimationFrame, setTimeout } = window;
  const frames = new Map<number, number>();
  window.requestAnimationFrame = (draw) => {
    const id = setTimeout(() => frames.set(id, requestAnimationFrame(draw)), 400);
    return id;
  };
  // The id is that of our timer. Passed on as it is, it could cancel an unrelated frame.
  window.cancelAnimationFrame = (id) => {
    clearTimeout(id);
    cancelAnimationFrame(frames.get(id) ?? 0);
  };
  // The page falls back on a timer of 100 ms when no frame comes, so that is delayed too.
  window.setTimeout = ((run: TimerHandler, delay = 0, ...rest: unknown[]) =>
    setTimeout(run, delay === 100 ? 400 : delay, ...rest)) as typeof setTimeout;
}

async function printedAddress(host: ChildProcess): Promise<string> {
  for await (const line of createInterface({ input: host.stdout as NodeJS.ReadableStream })) {
    const address = /http:\S+/.exec(line)?.[0];
    if (address) return address;
  }
  throw new Error("the program ended before it said where it is");
}
