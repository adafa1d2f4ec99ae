import { randomBytes } from "node:crypto";
import { rmSync, type StatsFs, statfsSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { keptRoom } from "../../database.ts";

/** Bytes for deleting: what waits beside a file to be written into it takes up to 4 MiB, and a deletion some more. */
const leastRoom = 4.5 * 1024 * 1024;
const mostRoom = 6 * 1024 * 1024;

/** How much room a disk has, by what `statfs` says of it. Some disks in a network don't tell, and aren't taken for full. */
export function freeBytes({ bavail, blocks, bsize }: StatsFs): number {
  return blocks > 0 ? bavail * bsize : Number.POSITIVE_INFINITY;
}

/** Takes some of the disk, so that there is room for deleting once it is full. Nothing where it already is. */
export function keepRoom(folder: string): void {
  const room = join(folder, keptRoom);
  const isKept = () => (statSync(room, { throwIfNoEntry: false })?.size ?? 0) >= leastRoom;
  try {
    // A kill may have left a part of it.
    if (isKept() || freeBytes(statfsSync(folder)) < leastRoom) return;
    // Some disks keep zeros in no room at all.
    writeFileSync(room, randomBytes(mostRoom), { mode: 0o600 });
  } catch {
    // Where there is less, it has all of it: what it left each time it is lent would go to others, until there is none.
    if (!isKept()) giveRoom(folder);
  }
}

/** Gives it back to the disk. */
export function giveRoom(folder: string): void {
  rmSync(join(folder, keptRoom), { force: true });
}
