import { runAlone } from "#app/program.ts";
import { type Build, build } from "#build";
import { logError } from "#platform/log-error.ts";
import { thisComputer } from "#platform/node/device.ts";
import { openEventLog } from "#platform/node/event-log.ts";
import { Host, type HostOptions } from "./host.ts";
import { readOptions, usage } from "./options.ts";
import { startRelay } from "./relay-beside.ts";
import { askForAddress, readRunning, takeFolder, writeRunning } from "./running.ts";
import { show, windowClosed } from "./window.ts";

/** The first port to try; below those that systems hand out by themselves, so that it stays free. */
const firstPort = 8472;

try {
  await main();
} catch (error) {
  console.error(`Velmura could not start: ${error instanceof Error ? error.message : error}`);
  process.exit(1);
}

async function main(): Promise<void> {
  const { folder, open, relay, dev, testing, help, link } = readOptions(process.argv.slice(2));
  if (help) return console.log(usage);
  const present = (address: () => string) =>
    open ? show(address, folder) : void console.log(`Velmura is at ${address()}`);

  if (!takeFolder(folder)) {
    const { address, handedOver } = await askForAddress(folder, link);
    if (handedOver) return;
    present(() => address)?.once("error", () => console.log(`Velmura is at ${address}`));
    return;
  }

  const thisBuild: Build = {
    ...build,
    relay: relay ?? build.relay,
    platformLabel: thisComputer().name,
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
  const stopRelay = relay ? undefined : await startRelay(build.relay, log);
  const before = await readRunning(folder);
  const host = await startHost(before?.usualPort, {
    folder,
    eventLog,
    dev,
    keyRing: true,
    build: thisBuild,
    earlierSecret: before?.secret,
    runTask: (platform, task, stop) => runAlone(platform, thisBuild, task, stop),
  });
  if (link) host.lease.openedLinks.add(link);
  const { port, secret } = host.door;
  const usualPort = before?.usualPort ?? port;
  await writeRunning(folder, { usualPort, port, secret });

  let stopping: Promise<void> | undefined;
  const stop = () => {
    stopping ??= (async () => {
      window?.kill();
      await host.stop();
      await stopRelay?.();
      await writeRunning(folder, { usualPort, port });
      await eventLog.flush();
      process.exit();
    })();
    return stopping;
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, stop);

  const window = present(() => host.door.newAddress());
  if (!window) return;
  if (await windowClosed(window, host.lease)) await stop();
  else console.log(`The window didn't open. Velmura is at ${host.door.newAddress()}`);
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
