import type { ChildProcess } from "node:child_process";
import { rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { runAlone } from "../app/program.ts";
import { type Build, build } from "../build.ts";
import { thisComputer } from "../platform/node/device.ts";
import { fileLog } from "../platform/node/log.ts";
import { findChromium, hasScreen, openTab, openWindow } from "./browser.ts";
import { Host, type HostOptions } from "./host.ts";
import { readOptions, usage } from "./options.ts";
import { startRelay } from "./relay-beside.ts";
import { askForAddress, type Running, readRunning, takeFolder } from "./running.ts";

/** The first port to try; below those that systems hand out by themselves, so that it stays free. */
const firstPort = 8472;

try {
  await main();
} catch (error) {
  console.error(`Velmura could not start: ${error instanceof Error ? error.message : error}`);
  process.exit(1);
}

async function main(): Promise<void> {
  const options = readOptions(process.argv.slice(2));
  if (options.help) return console.log(usage);

  const before = await readRunning(options.folder);
  if (!takeFolder(options.folder)) {
    if (!before) throw new Error(`another program uses ${options.folder}`);
    show(await askForAddress(before), options);
    return;
  }

  if (!options.relay) await startRelay(build.relay);
  const log = fileLog(join(options.folder, "support/log.txt"));
  const thisBuild: Build = {
    ...build,
    relay: options.relay ?? build.relay,
    platformLabel: thisComputer().name,
    testing: options.testing,
  };
  const host = await startHost(before?.port, {
    folder: options.folder,
    log,
    keyRing: true,
    dev: options.dev,
    build: thisBuild,
    runTask: (platform, name) => runAlone(platform, thisBuild, name),
  });
  await keepRunning(options.folder, { port: host.door.port, secret: host.door.secret });

  const window = show(host.door.newAddress(), options);
  const stop = once(async () => {
    window?.kill();
    await host.stop();
    process.exit();
  });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, stop);
  if (window) {
    await closed(window, host);
    if (host.lease.wasHeld) await stop();
    else console.log(`The window didn't open. Velmura is at ${host.door.newAddress()}`);
  }
}

/** Until the application window is gone. */
async function closed(window: ChildProcess, { lease }: Host): Promise<void> {
  const opened = Date.now();
  const ended = new Promise<void>((resolve) => window.once("exit", resolve).once("error", () => resolve()));
  if (process.platform === "darwin") {
    // There a browser outlives its last window.
    await Promise.race([ended, untilLeft(lease)]);
    return;
  }
  await ended;
  // A browser that was still open takes the window to itself, and the process that asked for it ends at once.
  if (Date.now() - opened < 5000) await untilLeft(lease);
}

/** Until no page has been there for a while; one that is only loaded again is back by then. */
async function untilLeft(lease: Host["lease"]): Promise<void> {
  for (let away = 0; away < 10; away++) {
    await sleep(500);
    if (lease.holding || (process.platform === "darwin" && !lease.wasHeld)) away = 0;
  }
}

async function startHost(usual: number | undefined, options: Omit<HostOptions, "port">): Promise<Host> {
  const others = Array.from({ length: 100 }, (_, index) => firstPort + index);
  for (const port of usual ? [usual, ...others] : others) {
    try {
      return await Host.start({ ...options, port });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    }
  }
  throw new Error("no port is free");
}

/** Opens a window, and gives its process when the program should end with it. */
function show(address: string, { open, folder }: { open: boolean; folder: string }) {
  const chromium = open && hasScreen() ? findChromium() : undefined;
  if (chromium) return openWindow(chromium, address, folder);
  console.log(`Velmura is at ${address}`);
  if (open && hasScreen()) openTab(address).on("error", () => {});
  return undefined;
}

function once(work: () => Promise<void>): () => Promise<void> {
  let begun: Promise<void> | undefined;
  return () => (begun ??= work());
}

async function keepRunning(folder: string, running: Running): Promise<void> {
  const path = join(folder, "support/host.json");
  await writeFile(`${path}.new`, JSON.stringify(running), { mode: 0o600 });
  await rename(`${path}.new`, path);
}
