import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { delimiter, dirname, join } from "node:path";
import { promisify } from "node:util";
import { minute } from "#core/durations.ts";
import { PlatformError } from "#platform/platform.ts";

/** A registry that hangs must not hold the update screen for ever. */
const longestInstall = 10 * minute;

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
  console.log("Installing what the new build needs. This takes a moment…");
  await npm(["ci", "--omit=dev", "--ignore-scripts", "--no-audit", "--loglevel=error"], program);
  await mkdir(modules, { recursive: true });
  await writeFile(join(modules, ".installed"), lock);
}

/** Whether they were installed by this lock file. `scripts/set-up.js` leaves the same mark in a checkout. */
async function hasModules(program: string, lock: string): Promise<boolean> {
  const mark = join(program, "node_modules/.installed");
  return (await readFile(mark, "utf8").catch(() => undefined)) === lock;
}

async function npm(args: string[], cwd: string): Promise<void> {
  const run = promisify(execFile);
  // A program that the system starts, as from the menu, may have neither Node.js nor npm in its PATH. npm lies beside Node.js: on Windows,
  // and with a Node.js that `scripts/set-up.js` has fetched, as a script, and elsewhere as a program.
  const folder = dirname(process.execPath);
  const beside = join(folder, "node_modules/npm/bin/npm-cli.js");
  const script = process.env.npm_execpath ?? (existsSync(beside) ? beside : undefined);
  const env = { ...process.env, PATH: [folder, process.env.PATH].filter(Boolean).join(delimiter) };
  const how = { cwd, env, timeout: longestInstall, killSignal: "SIGKILL" } as const;
  const running = script ? run(process.execPath, [script, ...args], how) : run("npm", args, how);
  // Otherwise it would outlive a window that is closed meanwhile, and write into the folder of the next try. Asked kindly, npm does so too.
  const end = () => running.child.kill("SIGKILL");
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
