import { day } from "#core/durations.ts";
import { toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { ChainFacts } from "#platform/archives.ts";
import { BackupNames } from "../places/backup-names.ts";
import { VelmuraCloud } from "../places/cloud-names.ts";
import type { RemoteBackup } from "../places/destination.ts";

const longestChain = { deltas: 30, ms: 30 * day };

/** A whole backup and the changes since, as a place has them. */
export interface RemoteChain {
  /** None for a backup that stands alone. */
  readonly id: string | undefined;
  /** The oldest first. */
  readonly members: readonly RemoteBackup[];
}

export const BackupChain = {
  newId: (): string => toHex(randomBytes(4)),

  /** The chain of which a backup is part, by its name. The backup cloud gives names of its own. */
  chainOf(name: string): string | undefined {
    const cloud = VelmuraCloud.chainOf(name);
    return cloud ?? (BackupNames.isOurs(name) ? /-([0-9a-f]{8})\.velmura$/.exec(name)?.[1] : undefined);
  },

  /** The newest chain first. */
  group(backups: readonly RemoteBackup[]): RemoteChain[] {
    const chains = new Map<string, RemoteBackup[]>();
    const alone: RemoteChain[] = [];
    for (const backup of backups) {
      const id = BackupChain.chainOf(backup.name);
      const members = id === undefined ? undefined : chains.get(id);
      if (id === undefined) alone.push({ id, members: [backup] });
      else if (members) members.push(backup);
      else chains.set(id, [backup]);
    }
    const sorted = Array.from(chains, ([id, members]) => ({ id, members: members.sort(oldestFirst) }));
    return [...alone, ...sorted].sort((a, b) => oldestFirst(newestOf(b), newestOf(a)));
  },

  /** The next backup has to be a whole one. Where that was `missed`, it is tried again a month later. */
  closeChain({ baseAt, baseBytes, deltaBytes, seq }: ChainFacts, now: number, missed = 0): boolean {
    if (Math.abs(now - missed) < longestChain.ms) return false;
    if (seq >= longestChain.deltas || now - baseAt >= longestChain.ms) return true;
    return seq > 0 && deltaBytes * 2 >= baseBytes;
  },
};

export function newestOf({ members }: RemoteChain): RemoteBackup {
  return members.at(-1) as RemoteBackup;
}

export function oldestOf({ members }: RemoteChain): RemoteBackup {
  return members[0] as RemoteBackup;
}

/** By its name first: a folder that was copied gives its files new times. */
export function madeAt({ created, name }: RemoteBackup): number {
  return BackupNames.timeOf(name) ?? VelmuraCloud.timeOf(name) ?? created ?? 0;
}

function oldestFirst(a: RemoteBackup, b: RemoteBackup): number {
  return madeAt(a) - madeAt(b) || (a.name < b.name ? -1 : Number(a.name > b.name));
}
