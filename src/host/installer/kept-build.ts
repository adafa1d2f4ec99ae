import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";

const parts = ["package.json", "package-lock.json", "dist/node", "dist/page"];

/**
 * The build of a checkout, in a folder that stays as it is while it runs. Much is loaded only once it is needed, and by then another
 * `npm start` may have built anew. Where there is no room for a copy, it runs where it lies.
 */
export function keptBuild(checkout: string): string {
  const folder = join(checkout, "dist/kept");
  const changedAt = (path: string) => Math.round(statSync(join(checkout, path)).mtimeMs);
  const kept = join(folder, `${changedAt("dist/node/host.js")}-${changedAt("dist/page/index.html")}`);
  try {
    if (!existsSync(kept)) {
      mkdirSync(folder, { recursive: true });
      removeUnused(folder);
      const work = `${kept}-${process.pid}`;
      for (const part of parts) cpSync(join(checkout, part), join(work, part), { recursive: true });
      symlinkSync(realpathSync(join(checkout, "node_modules")), join(work, "node_modules"), "junction");
      renameSync(work, kept);
    }
    writeFileSync(join(kept, `runs-${process.pid}`), "");
    return kept;
  } catch {
    return checkout;
  }
}

function removeUnused(folder: string): void {
  for (const build of readdirSync(folder)) {
    const marks = readdirSync(join(folder, build)).filter((name) => name.startsWith("runs-"));
    if (!marks.some((mark) => isAlive(Number(mark.slice(5)))))
      rmSync(join(folder, build), { recursive: true, force: true });
  }
}

function isAlive(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch {
    return false;
  }
}
