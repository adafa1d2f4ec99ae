import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";

/**
 * In the relay's folder: what only serves the program that runs there, what a copy that was put back has replaced, and what the system
 * keeps for itself where the folder is a disk of its own.
 */
const ofThisPlace = /^(in-use|spare|incoming|set-aside-.+|lost\+found)$/;

/** The relay's databases, which take more than their file while it runs. Sealed files have no dot in their names. */
export function isDatabase(path: string): boolean {
  return path.endsWith(".db");
}

export function topIn(folder: string): string[] {
  return readdirSync(folder).filter((name) => !ofThisPlace.test(name));
}

/** The paths of all files that make up the relay. */
export function relayFilesIn(folder: string): string[] {
  return topIn(folder).flatMap((name) => filesAt(folder, name));
}

function filesAt(folder: string, path: string): string[] {
  const facts = statSync(join(folder, path), { throwIfNoEntry: false });
  if (facts?.isDirectory())
    return readdirSync(join(folder, path)).flatMap((name) => filesAt(folder, `${path}/${name}`));
  return facts?.isFile() && !/\.db-(wal|shm)$/.test(path) ? [path] : [];
}
