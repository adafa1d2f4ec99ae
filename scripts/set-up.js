import { spawnSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { hasRoom, npmCi, runOnRightNode } from "./right-node.js";

// Runs before anything is installed, so it needs nothing but Node.js.

export const root = fileURLToPath(new URL("..", import.meta.url));

/** In milliseconds, on a slow computer. */
const longestBuild = 10 * 60_000;

/** Installs what the lock file names, unless that was done already. Goes on in another Node.js where this one won't do. */
export async function install() {
  await runOnRightNode();
  const lock = readFileSync(join(root, "package-lock.json"), "utf8");
  const installed = join(root, "node_modules/.installed");
  const isInstalled = () => existsSync(installed) && readFileSync(installed, "utf8") === lock;
  if (isInstalled()) return;
  alone(() => {
    if (isInstalled()) return;
    if (!hasRoom(root)) {
      console.error(`Velmura needs a gigabyte of room in ${root}`);
      process.exit(1);
    }
    console.log("Installing what Velmura needs. This takes a moment, and only the first time…");
    // npm begins by removing what is there. Elsewhere, the old packages stay until the new ones are whole.
    const fresh = join(root, "dist/packages");
    rmSync(fresh, { recursive: true, force: true });
    mkdirSync(fresh);
    for (const name of ["package.json", "package-lock.json", ".npmrc"])
      if (existsSync(join(root, name))) copyFileSync(join(root, name), join(fresh, name));
    const { status } = npmCi(fresh, ["--include=dev", "--include=optional", "--loglevel=error"], "inherit");
    if (status !== 0) {
      rmSync(fresh, { recursive: true, force: true });
      console.error(
        "Velmura needs other packages, and couldn't install them. Nothing that was there has changed.",
      );
      process.exit(status ?? 1);
    }
    writeFileSync(join(fresh, "node_modules/.installed"), lock);
    setPackagesAside();
    renameSync(join(fresh, "node_modules"), join(root, "node_modules"));
    rmSync(fresh, { recursive: true });
  });
}

/** A Velmura that runs has yet to load some of the old packages. */
function setPackagesAside() {
  const packages = join(root, "node_modules");
  const kept = join(root, "dist/kept");
  if (!existsSync(packages)) return;
  const running = existsSync(kept) ? readdirSync(kept).filter((name) => Number(name)) : [];
  if (running.length === 0) return rmSync(packages, { recursive: true });
  const old = join(kept, `packages-${Date.now()}`);
  try {
    renameSync(packages, old);
  } catch {
    // Windows moves no folder of which a program has a file open.
    console.error(
      "Velmura needs other packages now, and is still running. First turn Background delivery off and close the window.",
    );
    process.exit(1);
  }
  for (const name of running) {
    const link = join(kept, name, "node_modules");
    // One that started before an earlier update has its own.
    if (existsSync(link)) continue;
    rmSync(link, { force: true });
    symlinkSync(old, link, "junction");
  }
}

/**
 * Builds the page and the programs when their sources have changed, and for tests the kit.
 * @param {("page" | "node" | "kit")[]} modes
 */
export function build(modes = ["page", "node"]) {
  if (outdated(modes).length > 0) alone(() => buildOutdated(modes));
}

/** Two starts at once share what the first one installs and builds. @param {() => void} work */
function alone(work) {
  mkdirSync(join(root, "dist"), { recursive: true });
  const building = join(root, "dist/.building");
  while (!begin(building)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  const end = () => rmSync(building, { force: true });
  process.once("exit", end);
  work();
  process.off("exit", end);
  end();
}

/** False while another process builds; one that was broken off doesn't count. @param {string} building */
function begin(building) {
  try {
    writeFileSync(building, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    const { code } = /** @type {NodeJS.ErrnoException} */ (error);
    if (code !== "EEXIST") {
      // It may be there, but empty.
      rmSync(building, { force: true });
      if (code !== "ENOSPC") throw error;
      console.error("Velmura has to be set up, and the disk is full.");
      process.exit(1);
    }
    if (!isBuilding(building)) rmSync(building, { force: true });
    return false;
  }
}

/** @param {string} building */
function isBuilding(building) {
  try {
    const builder = Number(readFileSync(building, "utf8"));
    const age = Date.now() - statSync(building).mtimeMs;
    // A full disk leaves an empty one. So does each start, for a moment.
    if (!builder) return age < 1000;
    process.kill(builder, 0);
    // Another program may have the number of one that was killed.
    return age < longestBuild;
  } catch {
    return false;
  }
}

/** @param {string[]} modes */
function buildOutdated(modes) {
  // Another process may just have built some of it.
  const old = outdated(modes);
  if (old.length > 0) console.log("Building Velmura…");
  // A test runner sets another, and the next start would get the slow React that is meant for debugging.
  const env = { ...process.env, NODE_ENV: "production" };
  for (const { mode, built } of old) {
    const started = Date.now() / 1000;
    const vite = join(root, "node_modules/vite/bin/vite.js");
    const args = [vite, "build", "--logLevel", "warn", "--mode", mode];
    const { status } = spawnSync(process.execPath, args, { cwd: root, env, stdio: "inherit" });
    if (status !== 0) process.exit(status ?? 1);
    writeFileSync(built, "");
    // What is changed while it builds is newer than this.
    utimesSync(built, started, started);
  }
}

/** What is older than its sources. @param {string[]} modes */
function outdated(modes) {
  const sources = [
    "src",
    "assets",
    "relay",
    "bench",
    "scripts/publisher",
    "test/velmura.ts",
    "test/disk.ts",
    "test/running/preloads.ts",
    "test/plain/plain-device.ts",
    "index.html",
    "public",
    "kit.html",
    "vite.config.ts",
    "scripts/licences.ts",
    "package-lock.json",
  ];
  const newest = Math.max(...sources.map((path) => changedAt(join(root, path))));
  const stamps = modes.map((mode) => ({ mode, built: join(root, `dist/${mode}.built`) }));
  return stamps.filter(({ built }) => !existsSync(built) || statSync(built).mtimeMs <= newest);
}

/** A built program, by its name. @param {"launcher" | "host" | "relay" | "publish" | "bench"} name */
export function program(name) {
  return new URL(`../dist/node/${name}.js`, import.meta.url).href;
}

/** @param {string} path @returns {number} */
function changedAt(path) {
  const facts = statSync(path);
  if (!facts.isDirectory()) return facts.mtimeMs;
  const sources = readdirSync(path).filter((name) => !name.endsWith(".test.ts"));
  return Math.max(facts.mtimeMs, ...sources.map((name) => changedAt(join(path, name))));
}
