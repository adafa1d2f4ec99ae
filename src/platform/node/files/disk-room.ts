import { randomBytes } from "node:crypto";
import { rmSync, type StatsFs, statfsSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { keptRoom } from "../../database.ts";

/** Bytes for deleting: what waits beside a file to be written into it takes up to 4 MiB, and a deletion some more. */
const [leastRoom, mostRoom] = [4.5 * 1024 * 1024, 6 * 1024 * 1024];

/** How much room a disk has, by what `statfs` says of it. Some disks in a network don't tell, and aren't taken for full. */
export function freeBytes({ bavail, blocks, bsize }: StatsFs): number {
  return blocks > 0 ? bavail * bsize : Number.POSITIVE_INFINITY;
}

/** Takes some of the disk, so that there is room for deleting once it is full. Nothing where it already is. */
export function keepRoom(folder: string): void {
  const room = join(folder, keptRoom);
  try {
    // A kill may have left a part of it.
    if ((statSync(room, { throwIfNoEntry: false })?.size ?? 0) >= leastRoom) return;
    // Not all that there is: the file system needs some for itself.
    const size = Math.min(mostRoom, Math.floor(freeBytes(statfsSync(folder)) * 0.95));
    if (size < leastRoom) return;
    // Some disks keep zeros in no room at all.
    writeFileSync(room, randomBytes(size), { mode: 0o600 });
  } catch {
    rmSync(room, { force: true });
  }
}

/** Gives it back to the disk. */
export function giveRoom(folder: string): void {
  rmSync(join(folder, keptRoom), { force: true });
}
