import { linkSync, mkdirSync, readdirSync, realpathSync, rmSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";

const parts = ["package.json", "package-lock.json", "dist/node", "dist/page"];

/**
 * The build of a checkout, in a folder that this process has for itself and that stays as it is. Much is loaded only once it is needed,
 * and by then another `npm start` may have built anew. That puts new files in the place of the old ones, so links keep those. Where
 * there can be none, the build runs where it lies.
 */
export function keptBuild(checkout: string): string {
  const folder = join(checkout, "dist/kept");
  const own = join(folder, String(process.pid));
  try {
    mkdirSync(folder, { recursive: true });
    removeUnused(folder);
    mkdirSync(join(own, "dist"), { recursive: true });
    for (const part of parts) link(join(checkout, part), join(own, part));
    symlinkSync(realpathSync(join(checkout, "node_modules")), join(own, "node_modules"), "junction");
    process.once("exit", () => remove(own));
    return own;
  } catch {
    remove(own);
    return checkout;
  }
}

/** Packages that were set aside for those that run (`scripts/set-up.js`) go with the last of them. */
function removeUnused(folder: string): void {
  const names = readdirSync(folder);
  const used = names.filter((name) => isUsed(Number(name)));
  const isKept = (name: string) => used.includes(name) || (used.length > 0 && name.startsWith("packages-"));
  for (const name of names) if (!isKept(name)) remove(join(folder, name));
}

/** Removes a path if it can. It may belong to another user of the computer, and is only in the way. */
function remove(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true });
  } catch {}
}

function link(from: string, to: string): void {
  if (statSync(from).isDirectory()) {
    mkdirSync(to);
    for (const name of readdirSync(from)) link(join(from, name), join(to, name));
  } else linkSync(from, to);
}

/** By another process. What this one ran before an update, or one that had its number, is over. */
function isUsed(id: number): boolean {
  try {
    return id !== process.pid && process.kill(id, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
