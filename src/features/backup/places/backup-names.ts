import { day } from "#core/durations.ts";
import { backupName } from "#platform/backup-name.ts";
import type { RemoteBackup } from "./destination.ts";

/** Nobody goes on with what was written to so long ago. What is newer may be another computer's, which is sending it. */
const abandonedAfter = day;

interface Unfinished {
  readonly now: number;
  readonly own: ReadonlySet<string> | undefined;
  /** Nothing where the place doesn't say. */
  readonly writtenAt: number | undefined;
}

/** How backups are called wherever they are kept: "velmura-backup-20260105093000-1a2b3c4d.velmura". */
export const BackupNames = {
  /** The name of a new backup. Those of one chain, a whole backup and the changes since, share its id. */
  make(time: number, chain?: string): string {
    return `velmura-backup-${stampOf(time)}${chain ? `-${chain}` : ""}.velmura`;
  },

  isOurs(name: string): boolean {
    return backupName.test(name);
  },

  /** When it was made, or nothing for a file that isn't ours. */
  timeOf(name: string): number | undefined {
    const stamp = backupName.exec(name)?.[1];
    return stamp === undefined ? undefined : timeOfStamp(stamp);
  },

  /** What a backup is called until all of it has arrived. Many servers refuse hidden names, and those that end in ".part". */
  unfinished(name: string): string {
    return `${name}.unfinished`;
  },

  /** Other versions called them ".….part". nginx adds a number while it copies them from one disk to another. */
  isUnfinished(name: string): boolean {
    const [, hidden, whole = hidden] = /^(?:\.(.+)\.part|(.+)\.unfinished(?:\.\d+)?)$/.exec(name) ?? [];
    return BackupNames.isOurs(whole ?? "");
  },

  /**
   * Whether nobody goes on with an upload, last written to at this time, that has this name. Asked where this device begins another one,
   * so what is there of its `own` chains was cut off.
   */
  isAbandoned(name: string, { now, own, writtenAt }: Unfinished): boolean {
    const chain = /-([0-9a-f]{8})\.velmura/.exec(name)?.[1];
    return own?.has(chain ?? "") || (writtenAt !== undefined && writtenAt < now - abandonedAfter);
  },

  newestFirst(backups: readonly RemoteBackup[]): RemoteBackup[] {
    const time = ({ created, name }: RemoteBackup) => created ?? BackupNames.timeOf(name) ?? 0;
    return backups.toSorted((a, b) => time(b) - time(a) || (a.name < b.name ? 1 : -1));
  },
};

/** "20260105093000", in UTC. */
export function stampOf(time: number): string {
  return new Date(time).toISOString().slice(0, 19).replace(/\D/g, "");
}

/** Earlier versions left out the seconds. */
export function timeOfStamp(stamp: string): number {
  const [year, month, day, hour, minute, second] = [0, 4, 6, 8, 10, 12].map((from) =>
    Number(stamp.slice(from, from + (from ? 2 : 4))),
  ) as [number, number, number, number, number, number];
  return Date.UTC(year, month - 1, day, hour, minute, second);
}
