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
  const remove = (path: string) => rmSync(path, { recursive: true, force: true });
  try {
    mkdirSync(folder, { recursive: true });
    for (const name of readdirSync(folder)) if (!isUsed(Number(name))) remove(join(folder, name));
    mkdirSync(join(own, "dist"), { recursive: true });
    for (const part of parts) link(join(checkout, part), join(own, part));
    symlinkSync(realpathSync(join(checkout, "node_modules")), join(own, "node_modules"), "junction");
    process.once("exit", () => remove(own));
    return own;
  } catch {
    return checkout;
  }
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
