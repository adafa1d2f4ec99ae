import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { build } from "#build";
import { minute } from "#core/durations.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { readOptions } from "../options.ts";
import { InstalledBuilds } from "./installed-builds.ts";
import { keptBuild } from "./kept-build.ts";
import { provideModules } from "./modules.ts";
import type { RestartRequest } from "./restart.ts";

// The program behind `npm start`. It runs the host of the newest build, the checkout's or an installed one, and stays
// to start the next one after an update, or the last one when that doesn't come up.

/** A new build that hasn't come up by then hangs. */
const longestTrial = 2 * minute;

let host: ChildProcess | undefined;
let stopped = false;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => {
    stopped = true;
    // This program may be installing packages, and that would go on beside the next start.
    if (!host) process.exit(0);
    // On Windows the console tells the host itself, and a signal from here would end it without a last write.
    if (process.platform !== "win32") host?.kill(signal);
  });
}

try {
  process.exit(await launch(process.argv.slice(2)));
} catch (error) {
  console.error(`Velmura could not start: ${error instanceof Error ? error.message : error}`);
  process.exit(1);
}

/** Gives the exit code of the last host. */
async function launch(args: string[], { skipTrial = false } = {}): Promise<number> {
  const { folder, help } = readOptions(args);
  const builds = new InstalledBuilds(folder);
  const installed = help ? undefined : builds.newerThan(build.number, { skipTrial });
  const program = installed === undefined ? keptBuild(programFolder) : builds.folderOf(installed);
  if (installed !== undefined) await provideModules(program, programFolder);
  if (stopped) return 0;

  const watchdog = setTimeout(() => builds.isOnTrial(installed) && host?.kill("SIGKILL"), longestTrial);
  const { code, request } = await runHost(program, args);
  clearTimeout(watchdog);
  if (stopped) return code;
  if (request) return launch(request.startAgainWith);
  if (!builds.isOnTrial(installed)) return code;
  console.error(`Build ${installed} didn't come up. Velmura goes back to the one before.`);
  return launch(args, { skipTrial: true });
}

async function runHost(program: string, args: string[]) {
  let request: RestartRequest | undefined;
  const env = { ...process.env, VELMURA_LAUNCHER: join(programFolder, "dist/node/launcher.js") };
  host = fork(join(program, "dist/node/host.js"), args, { env });
  host.on("message", (message: RestartRequest) => {
    request = message;
  });
  const [code] = await once(host, "close");
  return { code: (code as number | null) ?? 1, request };
}
