import { type ChildProcess, spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { homedir, hostname } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { minute } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { mayKeepRunning } from "#platform/node/background.ts";
import { findChromium, hasScreen, openTab, startChromium } from "./browser.ts";
import type { Door } from "./door.ts";
import type { Host } from "./host.ts";
import type { Lease } from "./lease.ts";

/** When the program opens a window: as it starts, only once somebody asks for one, or never. */
export type Opening = "now" | "asked" | "never";

/** A window that hasn't come in after so long isn't coming. */
const longestOpening = 10_000;

/** The program's own window. Closing it ends the program, unless the user lets that keep running. */
export class OwnWindow {
  /** A browser that was running already takes the window over, so it can outlast this process. */
  #open: { browser: ChildProcess; since: number } | undefined;

  constructor(
    private readonly folder: string,
    private readonly opening: Opening,
    /** Ends the program. */
    private readonly end: () => void,
  ) {}

  get isOpen(): boolean {
    return this.#open !== undefined;
  }

  /** Opens the first window, once the program is ready for one. */
  async begin(host: Host): Promise<void> {
    if (this.opening === "now") await this.open(host);
    else if (this.opening === "never") console.log(`Velmura is at ${host.door.newAddress()}`);
    else console.log(keepsRunning);
  }

  /** Opens it, unless it is just opening, and follows it until it is closed. */
  async open({ door, lease }: Host): Promise<void> {
    const before = this.#open;
    const isRunning = before?.browser.exitCode === null && !before.browser.signalCode;
    if (before && isRunning && Date.now() - before.since < longestOpening) return;
    let hasOpened = false;
    const arrival = lease.nextArrival;
    const browser = show((how) => door.newAddress(how), this.folder);
    const shown = browser && { browser, since: Date.now() };
    this.#open = shown;
    if (!shown) return;
    void arrival.then(() => {
      hasOpened = true;
      // Whoever has to open the address by themselves comes later, and closing that page ends nothing.
      if (this.#open === shown) console.log(mayKeepRunning(this.folder) ? isOpen : endsWithWindow);
    });
    await closed(shown.browser, lease);
    if (this.#open !== shown) return;
    // On a Mac it goes on without a window, and whoever opens their own browser then would get this one.
    if (hasOpened && process.platform === "darwin" && !hasOtherPages(join(this.folder, "window"))) {
      await this.close();
      // Somebody has asked for the next one meanwhile.
      if (this.#open) return;
    }
    this.#open = undefined;
    if (!hasOpened) console.log(`The window didn't open. Velmura is at ${door.newAddress()}`);
    else if (mayKeepRunning(this.folder)) console.log(keepsRunning);
    else this.end();
  }

  /** Waits for its browser to end: one that is still ending would take the next window with it. */
  async close(): Promise<void> {
    const browser = this.#open?.browser;
    this.#open = undefined;
    if (!browser) return;
    const ended = new Promise((resolve) => browser.once("exit", resolve));
    // On a Mac, the system has started it, and only its lock says which one it is.
    const owner = process.platform === "darwin" ? lockOf(join(this.folder, "window")).browser : undefined;
    // Windows has no signal that a browser could heed, and one that is ended forgets what was just allowed.
    if (process.platform === "win32" && browser.exitCode === null) {
      spawn("taskkill", ["/pid", String(browser.pid)], { stdio: "ignore" }).on("error", () => {});
      await Promise.race([ended, sleep(3000)]);
    }
    if (!(owner ? orNone(() => process.kill(owner)) : browser.kill())) return;
    await Promise.race([ended, sleep(3000)]);
  }
}

const isOpen = "Velmura is open. Ctrl+C ends it.";
const endsWithWindow = "Velmura is open. Close its window or press Ctrl+C to end it.";
const keepsRunning = "Velmura keeps running without its window. Ctrl+C ends it.";

/** Shows Velmura to the user. Gives the process of its own window, where there is one. */
export function show(newAddress: Door["newAddress"], folder: string): ChildProcess | undefined {
  // Any user of the computer can read a command line, so the secret address goes into a private file that redirects to it.
  const window = openPage(
    () => `<!doctype html><script>location.replace(${JSON.stringify(newAddress())})</script>`,
    folder,
  );
  if (window) return window;
  console.log(`Velmura is at ${newAddress()}`);
  // When no browser opens, the user still has the printed address.
  if (hasScreen()) openTab(newAddress({ inCommandLine: true })).catch(() => {});
  return undefined;
}

/** Says why there is no Velmura to whoever has started it without a terminal. */
export function showFailure(reason: string, folder: string): void {
  const text = reason.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const look =
    "color-scheme: light dark; font: 16px/1.5 system-ui; max-width: 32em; margin: 20vh auto; padding: 0 24px";
  const page = `<!doctype html><meta charset="utf-8"><title>Velmura</title>
    <body style="${look}"><h1>Velmura could not start</h1><p>${text}</p></body>`;
  openPage(() => page, folder);
}

/** In Velmura's own window, where there can be one. */
function openPage(page: () => string, folder: string): ChildProcess | undefined {
  const chromium = hasScreen() ? findChromium() : undefined;
  if (!chromium) return undefined;
  // A browser from a snap may not look into hidden folders.
  const snap = chromium.startsWith("/snap/");
  const profile = snap ? join(homedir(), "snap/chromium/common/velmura") : join(folder, "window");
  const clean = () =>
    void orNone(() => leaveNoTraces(profile, snap ? undefined : process.env.XDG_RUNTIME_DIR));
  clean();
  // A full disk has no room for that file, and the user's own browser may still show the page.
  const address = orNone(() => fileWith(page(), profile));
  return address === undefined ? undefined : startChromium(chromium, profile, address).once("exit", clean);
}

function fileWith(page: string, profile: string): string {
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  for (const name of readdirSync(profile)) {
    const path = join(profile, name);
    if (name.startsWith("open-") && statSync(path).mtimeMs < Date.now() - minute) rmSync(path);
  }
  const path = join(profile, `open-${process.pid}.html`);
  writeFileSync(path, page, { mode: 0o600 });
  return pathToFileURL(path).href;
}

/** Where Chromium keeps what notices said, also once they are gone. */
const notices = "Platform Notifications";
/** With it all that it writes down of a run, unsealed: what was typed, and the names of files that were saved. */
const traces = [
  notices,
  "History",
  "History-journal",
  "Sessions",
  "Sessions_Encrypted",
  "shared_proto_db",
  // Earlier versions let it keep what was typed into chats.
  "Web Data",
  "Web Data-journal",
];

/** Clears away what a run has left in the profile. Where the system has a folder in memory, notices lie in there from now on. */
function leaveNoTraces(profile: string, memory: string | undefined): void {
  const place = (name: string) => join(profile, "Default", name);
  // On Windows, a file can't go while a virus scanner looks into it.
  const how = { recursive: true, force: true, maxRetries: 3 };
  if (!isInUse(profile)) {
    for (const name of traces) rmSync(place(name), how);
    // A crash has left it, and this computer has a new name since. Chromium would believe that another one uses the profile, and not open.
    // None does: whoever gets here has the data folder.
    const { computer = hostname() } = lockOf(profile);
    if (computer !== hostname()) rmSync(join(profile, lock));
  }
  // After a power cut the link leads nowhere.
  if (!memory || existsSync(place(notices))) return;
  const id = createHash("sha256").update(profile).digest("hex").slice(0, 16);
  const inMemory = join(memory, `velmura-${id}`);
  for (const old of [place(notices), inMemory]) rmSync(old, { recursive: true, force: true });
  mkdirSync(inMemory, { mode: 0o700 });
  mkdirSync(place("."), { recursive: true, mode: 0o700 });
  symlinkSync(inMemory, place(notices));
}

/** A browser that has ended may leave its lock, and on Linux another program soon has its number. */
function isInUse(profile: string): boolean {
  const { browser } = lockOf(profile);
  if (!browser) return existsSync(join(profile, "lockfile"));
  const command = orNone(() => readFileSync(`/proc/${browser}/cmdline`, "utf8"));
  return command?.includes(profile) ?? orNone(() => process.kill(browser, 0)) === true;
}

const lock = "SingletonLock";

/**
 * Who has a browser's profile open. The lock file leads to the name of the computer and the number of the browser, as in "desk-4711".
 * Windows has another.
 */
function lockOf(profile: string): { computer?: string; browser?: number } {
  const owner = orNone(() => readlinkSync(join(profile, lock))) ?? "";
  const end = owner.lastIndexOf("-");
  return end < 0 ? {} : { computer: owner.slice(0, end), browser: Number(owner.slice(end + 1)) };
}

/** Links of other programs may have led to this browser. It notes what it has shown within ten seconds. */
function hasOtherPages(profile: string): boolean {
  const shown = orNone(() => readFileSync(join(profile, "Default/History"), "latin1")) ?? "";
  return /https?:\/\/(?!localhost:)/.test(shown);
}

/** Until the window of this browser is gone. */
async function closed(browser: ChildProcess, lease: Lease): Promise<void> {
  const opened = Date.now();
  const exit = new Promise<void>((resolve) => browser.once("exit", resolve).once("error", () => resolve()));
  // The browser may keep running after our window is closed, as always on a Mac, so watch the page too. A crashed page gets time to
  // reload, and the browser to note what else it has shown.
  const isMac = process.platform === "darwin";
  await Promise.race([exit, left(lease, isMac ? 12 : 60, 60)]);
  // A browser that was running already takes the window over, and the process that we started exits at once.
  if (Date.now() - opened < 5000) await left(lease, isMac ? 12 : 5, longestOpening / 1000);
}

/** Until no window has been there for so many seconds. The first may take longer to come in. */
async function left(lease: Lease, seconds: number, first = seconds): Promise<void> {
  for (let away = 0, longest = first; away < longest; away++) {
    await sleep(1000);
    if (lease.hasWindow) {
      away = -1;
      longest = seconds;
    }
  }
}
