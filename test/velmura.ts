import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { type Browser, chromium, type Page } from "playwright-core";
import { findChromium, staysAwake } from "../src/host/browser.ts";
import { programFolder } from "../src/platform/node/thread.ts";

/** The built program as a user starts it, with the windows of a real browser. */
export class Velmura {
  #host: ChildProcess | undefined;
  #browser: Browser | undefined;

  private constructor(
    readonly folder: string,
    private readonly relay: string,
  ) {}

  static async start(relay: string): Promise<Velmura> {
    const velmura = new Velmura(await mkdtemp(join(tmpdir(), "velmura-window-")), relay);
    await velmura.startHost();
    return velmura;
  }

  /** The address that it prints lets one window in. */
  address = "";

  async startHost(): Promise<void> {
    const args = ["--no-open", "--testing", "--data", this.folder, "--relay", this.relay];
    this.#host = spawn(process.execPath, [join(programFolder, "dist/node/host.js"), ...args], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    for await (const line of createInterface({ input: this.#host.stdout as NodeJS.ReadableStream })) {
      this.address = /http:\S+/.exec(line)?.[0] ?? "";
      if (this.address) return;
    }
    throw new Error("the host ended before it said where it is");
  }

  async open(address = this.address): Promise<Page> {
    this.#browser ??= await chromium.launch({
      executablePath: findChromium() ?? "",
      args: ["--disable-quic", "--disable-background-networking", ...staysAwake],
    });
    const context = await this.#browser.newContext({ viewport: { width: 900, height: 640 } });
    const page = await context.newPage();
    await page.goto(address);
    return page;
  }

  async signal(signal: NodeJS.Signals): Promise<void> {
    this.#host?.kill(signal);
    if (signal !== "SIGSTOP" && signal !== "SIGCONT" && this.#host) await once(this.#host, "exit");
  }

  async stop(): Promise<void> {
    await this.#browser?.close();
    if (this.#host?.exitCode === null && this.#host.signalCode === null) await this.signal("SIGTERM");
    await rm(this.folder, { recursive: true });
  }
}
