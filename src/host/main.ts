import { join } from "node:path";
import { setImmediate as turn } from "node:timers/promises";
import * as tls from "node:tls";
import { type Build, build, usualRelay } from "#build";
import { logError } from "#platform/log-error.ts";
import { mayKeepRunning } from "#platform/node/background.ts";
import { Desktop } from "#platform/node/desktop/desktop.ts";
import { thisComputer } from "#platform/node/device.ts";
import { openEventLog } from "#platform/node/event-log.ts";
import type { Platform } from "#platform/platform.ts";
import { SystemEntries } from "./desktop/system-entries.ts";
import { Host, type HostOptions, isTaken } from "./host.ts";
import { HostInstaller } from "./installer/installer.ts";
import { askForRestart, hasLauncher, launcherPath } from "./installer/restart.ts";
import { optionsToGoOn, readOptions, usage } from "./options.ts";
import { callServerBeside, ownRelay, startRelay } from "./relay-beside.ts";
import { askForAddress, type Running, readRunning, takeFolder, writeRunning } from "./running.ts";
import { OwnWindow, show, showFailure } from "./window.ts";

/** The first port to try; below those that systems hand out by themselves, so that it stays free. */
const firstPort = 8472;

/** So many milliseconds after the start, the window that it opens has come in. */
const firstWindow = 10_000;

/** Long enough for the window to say that Velmura restarts. */
const beforeRestart = 1000;

try {
  await main();
} catch (error) {
  console.error(`Velmura could not start: ${error instanceof Error ? error.message : error}`);
  process.exit(1);
}

async function main(): Promise<void> {
  const args = process.argv.slice(2);
  const { folder, opening, restarted, relay: named, dev, testing, help, link, files } = readOptions(args);
  if (help) return console.log(usage);
  if (opening === "asked" && !restarted && !mayKeepRunning(folder))
    return console.log("Velmura ends, since its settings don't allow background delivery.");
  if (!takeFolder(folder)) {
    if (opening === "asked") return;
    if (named !== undefined) await expectRelay(folder, named);
    const { address, handedOver } = await askForAddress(folder, { link, files, window: opening === "now" });
    if (handedOver) return;
    const tell = () => console.log(`Velmura is at ${address}`);
    if (opening === "now") show(() => address, folder)?.once("error", tell);
    else tell();
    return;
  }

  const before = await readRunning(folder);
  const chosen = named ?? before?.relay ?? usualRelay;
  const isRelayHere = chosen === usualRelay;
  const relay = isRelayHere ? await ownRelay() : chosen;
  const relayNamedAt = named ? Date.now() : (before?.relayNamedAt ?? 0);
  const thisBuild: Build = {
    ...build,
    relay,
    isRelayHere,
    relayNamedAt,
    platformLabel: thisComputer().name,
    dialler: { ...build.dialler, ...callServerBeside },
    ...testing,
  };
  const eventLog = await openEventLog(folder, thisBuild);
  const { log } = eventLog;
  process.on("unhandledRejection", (error) => logError(log, "unhandled", error));
  process.on("uncaughtException", async (error) => {
    console.error(error);
    logError(log, "crash", error);
    await eventLog.flush();
    process.exit(1);
  });
  let relayBeside: ReturnType<typeof startRelay> | undefined;
  const runRelay = (url: string, unattended: boolean) => {
    relayBeside ??= startRelay(url, log, { unattended });
    return relayBeside;
  };
  const desktop = thisBuild.testing ? Desktop.within(join(folder, "home")) : new Desktop(process.env);
  const entries = launcherPath ? new SystemEntries(folder, launcherPath, desktop, log) : undefined;
  const window = new OwnWindow(folder, opening, () => stop());
  // The application itself is loaded only where no window has it, and that would hold up one that is just opening.
  const untilAlone = async ({ clock }: Platform, stop: AbortSignal) => {
    await clock.sleep(opening === "now" ? Math.max(0, firstWindow - process.uptime() * 1000) : 0);
    stop.throwIfAborted();
  };
  const onInstalled = () => setTimeout(() => stop({ restart: true }), beforeRestart);
  const host = await startHost(before, {
    folder,
    eventLog,
    dev,
    keyRing: true,
    installer: hasLauncher ? new HostInstaller({ folder, build: thisBuild, log, onInstalled }) : undefined,
    build: thisBuild,
    startRelay: async () => {
      if (isRelayHere) await runRelay(relay, opening === "asked");
    },
    ownRelay: async () => {
      const url = await ownRelay();
      await runRelay(url, true);
      return url;
    },
    runTask: async (platform, task, stop) => {
      await untilAlone(platform, stop);
      const { runAlone } = await import("#app/program.ts");
      stop.throwIfAborted();
      await runAlone(platform, thisBuild, task, stop);
    },
    listen: async (platform, stop, callBack) => {
      if (!callBack && !(await platform.background.status()).allowed) return;
      await untilAlone(platform, stop);
      const { listenForWakes } = await import("#app/unattended.ts");
      if (!stop.aborted) await listenForWakes(platform, thisBuild, stop, callBack);
    },
    desktop,
    loginItem: entries,
    opensLinks: entries?.hasLinks,
    unattended: opening === "asked",
    openWindow: opening === "never" ? undefined : (host) => void window.open(host),
  }).catch((error: Error) => {
    if (opening === "now") showFailure(error.message, folder);
    throw error;
  });
  host.lease.open({ link, files });
  const { port, secret } = host.door;
  const lasting = { usualPort: before?.usualPort ?? port, relay: chosen, relayNamedAt };
  let stopping: Promise<void> | undefined;
  // On a full disk, chats can still be read and room be made. Other starts find this one as soon as there is some.
  const tellOtherStarts = async () => {
    if (stopping) return;
    await writeRunning(folder, { ...lasting, port, secret }).catch((error) => {
      logError(log, "running_unsaved", error);
      setTimeout(tellOtherStarts, 5000).unref();
    });
  };
  await tellOtherStarts();

  const stop = ({ restart = false } = {}) => {
    stopping ??= (async () => {
      const next = optionsToGoOn(args, window.isOpen, launcherPath);
      try {
        await window.close();
        await host.stop();
        await (await relayBeside)?.();
        // A tab outlives the restart and comes back in with the secret, so it needs no second one beside it.
        await writeRunning(folder, { ...lasting, port, ...(restart && { secret }) });
      } catch (error) {
        // The program has to end on a full disk too, or it would keep the folder from the next start.
        logError(log, "stop", error);
      }
      await eventLog.flush();
      if (restart) await askForRestart(next);
      // The call that has just ended counts as running until the next turn.
      await turn();
      // Node.js waits for calls that are still running, and a drive that has vanished never answers.
      if (process.getActiveResourcesInfo().includes("FSReqPromise")) process.kill(process.pid, "SIGKILL");
      process.exit();
    })();
    return stopping;
  };
  // "disconnect" says that the launcher was killed.
  for (const event of ["SIGINT", "SIGTERM", "SIGHUP", "disconnect"] as const) process.on(event, () => stop());
  if (hasLauncher && !process.connected) return stop();

  // Reading the system's certificates takes a moment, in which the window opens.
  setImmediate(() => trustLikeTheSystem(log));
  if (opening === "now") entries?.renew().catch((error) => logError(log, "system_entries", error));
  await window.begin(host);
}

/** Whoever has a server or a company with certificates of its own has installed them there. Node.js can do it from 22.19 on. */
function trustLikeTheSystem(log: Platform["log"]): void {
  if (!("setDefaultCACertificates" in tls)) return;
  try {
    tls.setDefaultCACertificates([...tls.getCACertificates("default"), ...tls.getCACertificates("system")]);
  } catch (error) {
    logError(log, "system_certificates", error);
  }
}

/** Fails when the program that has the folder runs with another relay, before that opens anything. */
async function expectRelay(folder: string, named: string): Promise<void> {
  // The other program may be just starting, and says which relay it has once it answers.
  await askForAddress(folder);
  const { relay = usualRelay } = (await readRunning(folder)) ?? {};
  if (named === relay) return;
  throw new Error(
    `it runs already, with the relay ${relay}. For another one, first turn Background delivery off and close the window`,
  );
}

async function startHost(before: Running | undefined, options: Omit<HostOptions, "port">): Promise<Host> {
  const usual = before?.usualPort;
  const others = Array.from({ length: 100 }, (_, index) => firstPort + index);
  for (const port of usual ? [usual, ...others] : others) {
    try {
      // Windows of the earlier run are still at its port. At another port, only whoever has taken the earlier one would come with its secret.
      const earlierSecret = port === before?.port ? before.secret : undefined;
      return await Host.start({ ...options, port, earlierSecret });
    } catch (error) {
      if (!isTaken(error)) throw error;
    }
  }
  throw new Error("no port is free");
}
