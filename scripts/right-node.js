import { execFileSync, spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
} from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

// Runs before anything is installed, and with whatever Node.js the computer has.

const root = fileURLToPath(new URL("..", import.meta.url));

/** In milliseconds, on a slow line. */
const longestFetch = 60 * 60_000;

/** npm's own lasts a quarter of an hour where a network swallows what is asked, and until then nothing is said. */
const patience = ["--fetch-retry-mintimeout=1000", "--fetch-timeout=60000"];

/** Starts this program again where the computer's Node.js won't do, and ends with that. */
export async function runOnRightNode() {
  const { engines } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  if (isIn(engines.node, process.versions.node)) return;
  const folder = ownNode();
  try {
    if (!existsSync(folder)) fetchNode(folder);
  } catch (error) {
    const needed = engines.node.split(">=").at(-1);
    const why = /** @type {Error} */ (error).message;
    console.error(
      `Velmura needs Node.js ${needed} or newer, and couldn't fetch it${why && ` (${why})`}. Get it at https://nodejs.org/en/download`,
    );
    process.exit(1);
  }
  const env = { ...process.env, npm_execpath: join(folder, "node_modules/npm/bin/npm-cli.js") };
  const started = spawn(programIn(folder), process.argv.slice(1), { env, stdio: "inherit" });
  // A terminal tells both of Ctrl+C, and when it closes.
  process.on("SIGINT", () => {}).on("SIGHUP", () => {});
  process.on("SIGTERM", () => started.kill());
  const [status] = await once(started, "exit");
  process.exit(status ?? 1);
}

/** @param {string} range such as ">=22.14 <23 || >=24.14" @param {string} version */
function isIn(range, version) {
  const isFrom = (/** @type {string} */ other) => version.localeCompare(other, "en", { numeric: true }) >= 0;
  const holds = (/** @type {string} */ part) =>
    part.startsWith("<") ? !isFrom(part.slice(1)) : isFrom(part.slice(2));
  return range.split(" || ").some((one) => one.split(" ").every(holds));
}

/**
 * Where the Node.js lies that `scripts/node` names. All checkouts of a user share it, and what starts Velmura from the menu or at the
 * login names it. So it stays when a later one comes.
 */
function ownNode() {
  const { LOCALAPPDATA, XDG_DATA_HOME } = process.env;
  const home = XDG_DATA_HOME || LOCALAPPDATA || join(homedir(), ".local/share");
  const lock = readFileSync(join(root, "scripts/node/package-lock.json"));
  return join(home, "velmura-node", createHash("sha256").update(lock).digest("hex").slice(0, 8));
}

/** @param {string} folder */
function fetchNode(folder) {
  console.log("Fetching Node.js…");
  const home = dirname(folder);
  mkdirSync(home, { recursive: true });
  for (const name of readdirSync(home)) {
    const left = join(home, name);
    const isOld = name.startsWith("fetching-") && statSync(left).mtimeMs < Date.now() - longestFetch;
    if (isOld) rmSync(left, { recursive: true, force: true });
  }
  if (!hasRoom(home)) throw new Error(`a gigabyte of room is needed in ${home}`);
  const fresh = mkdtempSync(join(home, "fetching-"));
  try {
    cpSync(join(root, "scripts/node"), fresh, { recursive: true });
    const { stderr } = npmCi(fresh, ["--include=optional", ...patience], "pipe");
    const modules = join(fresh, "node_modules");
    const name = existsSync(modules) && readdirSync(modules).find((name) => name.startsWith("node-"));
    if (!name) throw new Error(/ code (\w+)/.exec(String(stderr))?.[1]);
    // With npm beside it, as on any Windows. The rest of the package serves those who compile.
    move(join(modules, name, "bin", basename(programIn(fresh))), programIn(fresh));
    rmSync(join(modules, name), { recursive: true, maxRetries: 3 });
    execFileSync(programIn(fresh), ["--version"]);
    move(fresh, folder);
  } catch (error) {
    rmSync(fresh, { recursive: true, force: true });
    // Another start may have been quicker.
    if (!existsSync(folder)) throw error;
  }
}

/** Windows moves nothing that a virus scanner is reading. @param {string} from @param {string} to */
function move(from, to) {
  for (let tries = 0; ; tries++) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (tries === 20 || existsSync(to)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
    }
  }
}

/** @param {string} folder */
function programIn(folder) {
  return join(folder, process.platform === "win32" ? "node.exe" : "node");
}

/** To be asked first: on a full disk, npm leaves half of a file and calls that a success. @param {string} folder */
export function hasRoom(folder) {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize > 1e9;
}

/** @param {string} folder @param {string[]} options @param {"inherit" | "pipe"} stdio */
export function npmCi(folder, options, stdio) {
  const args = ["ci", "--ignore-scripts", ...options];
  const script = process.env.npm_execpath;
  return script
    ? spawnSync(process.execPath, [script, ...args], { cwd: folder, stdio })
    : spawnSync("npm", args, { cwd: folder, stdio, shell: true });
}
