import type { ChildProcess } from "node:child_process";
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { findChromium, hasScreen, openTab, startChromium } from "./browser.ts";
import type { Lease } from "./lease.ts";

/** Shows Velmura to the user. Gives the process of its own window, where there is one. */
export function show(newAddress: () => string, folder: string): ChildProcess | undefined {
  const chromium = hasScreen() ? findChromium() : undefined;
  if (chromium) {
    // A browser from a snap may not look into hidden folders.
    const snap = chromium.startsWith("/snap/");
    const profile = snap ? join(homedir(), "snap/chromium/common/velmura") : join(folder, "window");
    return startChromium(chromium, profile, wayIn(newAddress(), profile));
  }
  console.log(`Velmura is at ${newAddress()}`);
  // When no browser opens, the user still has the printed address.
  if (hasScreen()) openTab(newAddress()).catch(() => {});
  return undefined;
}

/**
 * Any user of the computer can read a command line, so the secret address goes into a private file that redirects to
 * it.
 */
function wayIn(address: string, profile: string): string {
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  for (const name of readdirSync(profile)) {
    const path = join(profile, name);
    if (name.startsWith("open-") && statSync(path).mtimeMs < Date.now() - 60_000) rmSync(path);
  }
  const path = join(profile, `open-${process.pid}.html`);
  writeFileSync(path, `<!doctype html><script>location.replace(${JSON.stringify(address)})</script>`, {
    mode: 0o600,
  });
  return pathToFileURL(path).href;
}

/** Waits for its browser to end: one that is still ending would take the next window with it. */
export async function closeWindow(window: ChildProcess | undefined): Promise<void> {
  if (!window?.kill()) return;
  await Promise.race([new Promise((resolve) => window.once("exit", resolve)), sleep(3000)]);
}

/** Until the application window is gone. False when it never opened. */
export async function windowClosed(window: ChildProcess, lease: Lease): Promise<boolean> {
  const opened = Date.now();
  const exit = new Promise<void>((resolve) => window.once("exit", resolve).once("error", () => resolve()));
  // The browser may keep running after our window is closed, so watch the page too. A crashed page gets time to reload.
  await Promise.race([exit, left(lease, process.platform === "darwin" ? 5 : 60)]);
  // A browser that was running already takes the window over, and the process that we started exits at once.
  if (Date.now() - opened < 5000) await left(lease, 5);
  return lease.wasHeld;
}

/** Until no page has been there for so many seconds. */
async function left(lease: Lease, seconds: number): Promise<void> {
  for (let away = 0; away < seconds; away++) {
    await sleep(1000);
    if (lease.holding) away = -1;
  }
}
