import { execFile } from "node:child_process";
import { mkdir, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { delimiter, dirname, join } from "node:path";
import { promisify } from "node:util";
import { PlatformError } from "#platform/platform.ts";

/** Time enough to compile a native module. A registry that hangs must not hold the update screen for ever. */
const longestInstall = 20 * 60_000;

/**
 * Sees to it that a program has the modules which its lock file names. It borrows those of `lender` where they are the
 * same. Borrowed ones change with the checkout that lent them, so the launcher asks again at every start.
 */
export async function provideModules(program: string, lender: string): Promise<void> {
  const lock = await readFile(join(program, "package-lock.json"), "utf8");
  if (await hasModules(program, lock)) return;
  const modules = join(program, "node_modules");
  // Of a link this removes only the link. npm would empty the folder behind it.
  await rm(modules, { recursive: true, force: true });
  if (await hasModules(lender, lock))
    return symlink(await realpath(join(lender, "node_modules")), modules, "junction");
  console.log("Installing what the new build needs. This takes a minute or two…");
  await npm(["ci", "--omit=dev", "--no-audit", "--loglevel=error"], program);
  await mkdir(modules, { recursive: true });
  await writeFile(join(modules, ".node"), process.versions.modules);
  await writeFile(join(modules, ".installed"), lock);
}

/** Whether they were installed by this lock file, and for this version of Node.js. `scripts/set-up.js` leaves the same marks in a checkout. */
async function hasModules(program: string, lock: string): Promise<boolean> {
  const read = (mark: string) => readFile(join(program, "node_modules", mark), "utf8").catch(() => undefined);
  // Earlier versions noted the lock file alone.
  const { modules } = process.versions;
  return (await read(".installed")) === lock && ((await read(".node")) ?? modules) === modules;
}

async function npm(args: string[], cwd: string): Promise<void> {
  const run = promisify(execFile);
  // npm lies beside Node.js. A program that the system starts, as from the menu, may have neither in its PATH.
  const folders = [dirname(process.execPath), process.env.PATH].filter(Boolean);
  const env = { ...process.env, PATH: folders.join(delimiter) };
  const how = { cwd, env, timeout: longestInstall };
  const script = process.env.npm_execpath;
  const running = script
    ? run(process.execPath, [script, ...args], how)
    : run("npm", args, { ...how, shell: process.platform === "win32" });
  // Else it would outlive a window that is closed meanwhile, and write into the folder of the next try.
  const end = () => running.child.kill();
  process.once("exit", end);
  try {
    await running;
  } catch (error) {
    const { stderr = "" } = error as { stderr?: string };
    throw stderr.includes("ENOSPC") ? new PlatformError("full", "the disk is full") : error;
  } finally {
    process.off("exit", end);
  }
}
