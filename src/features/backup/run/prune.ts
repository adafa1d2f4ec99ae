import { day, hour } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { errorKind } from "#platform/log-text.ts";
import { BackupChain, madeAt, newestOf, oldestOf, type RemoteChain } from "../chains/backup-chain.ts";
import {
  type BackupDestCode,
  BackupDestError,
  type BackupDestination,
  type RemoteBackup,
} from "../places/destination.ts";

/**
 * Deletes the chains that a place needn't keep any longer, since it has just been sent the first part of a new one. The run goes on
 * when that fails.
 */
export async function pruneBackups(
  app: AppState,
  destination: BackupDestination,
  kept: readonly RemoteBackup[],
  sent: string,
): Promise<void> {
  const { backups } = app;
  // What has disappeared since is in none of the newer ones.
  if (backups.orgRule.archivePace !== undefined) return;
  try {
    // The coming backup counts as the newest, whatever the clocks said when the others got their names.
    let room = destination.keepsNewest ? 0 : backups.schedule.backupPlan.keep - 1;
    /** Of the chains that other computers have left, when the one was begun that comes after this one. */
    let next = Number.POSITIVE_INFINITY;
    for (const chain of BackupChain.group(kept)) {
      if (chain.id === sent) continue;
      const permit = await backups.deletion.permit(destination, chain);
      if (!permit) continue;
      const isOwn = await backups.deletion.isOwn(chain);
      const isNeeded = isOwn ? room-- > 0 : !goesOnAt(chain, next);
      if (!isOwn) next = madeAt(oldestOf(chain));
      if (!isNeeded) await backups.deletion.carryOut(destination, permit);
    }
  } catch (error) {
    noteFailure(app, destination, error);
  }
}

/**
 * Whether the computer that made this chain has probably begun its next one then. Names don't tell, and the last chain of a computer may hold
 * what was nowhere else.
 */
function goesOnAt(chain: RemoteChain, next: number): boolean {
  const pause = next - madeAt(newestOf(chain));
  return pause >= 0 && pause < fourWeeks;
}

/** What places say that have no room. Many servers have no word for that. */
const mayBeFull: ReadonlySet<BackupDestCode> = new Set(["space", "refused", "network", "cut"]);

/** Less what weekly tries may lack of them when the clocks change. */
const fourWeeks = 28 * day - 2 * hour;

/** What a place is about to get. */
interface Coming {
  /** It begins a chain, so that the oldest one needn't stay. */
  readonly isWhole: boolean;
  /** For how long the place has been sent backups in vain. */
  readonly failsFor: number;
  /** A chain that the place is known to have in full. */
  readonly sound: string | undefined;
}

/**
 * Sends a backup. Where the place has no room for it, older chains of this device go, one by one. The newest stays, and so does the sound
 * one: whoever needs a backup before this one has arrived finds one that opens.
 */
export async function makingRoom<Result>(
  app: AppState,
  destination: BackupDestination,
  coming: Coming,
  send: () => Promise<Result>,
): Promise<Result> {
  let older: RemoteChain[] | undefined;
  for (;;) {
    try {
      return await send();
    } catch (error) {
      if (!(error instanceof BackupDestError && mayBeFull.has(error.code))) throw error;
      try {
        older ??= await olderChains(app, destination, { ...coming, isFull: error.code === "space" });
        if (!(await deleteOldest(app, destination, older))) throw error;
      } catch (failure) {
        if (failure !== error) noteFailure(app, destination, failure);
        throw error;
      }
    }
  }
}

/** The chains of this device that may be deleted to make room, the newest first. */
async function olderChains(
  { backups }: AppState,
  destination: BackupDestination,
  { failsFor, isFull, isWhole, sound }: Coming & { isFull: boolean },
): Promise<RemoteChain[]> {
  const own: RemoteChain[] = [];
  for (const chain of BackupChain.group(await destination.list()))
    if (await backups.deletion.isOwn(chain)) own.push(chain);
  const { keep } = backups.schedule.backupPlan;
  // A place may be full without a word for that, and would never get a backup again.
  const mustBeFull = isFull || failsFor >= fourWeeks;
  // Of any other, only those go that a new chain would take the place of anyway.
  const spared = mustBeFull ? 1 : Math.max(1, isWhole ? keep - 1 : keep);
  // The newest may have been cut off.
  return own.slice(spared).filter(({ id }) => id !== (sound ?? own[1]?.id));
}

/** False when none of them may go. */
async function deleteOldest(
  { backups }: AppState,
  destination: BackupDestination,
  chains: RemoteChain[],
): Promise<boolean> {
  for (let oldest = chains.pop(); oldest; oldest = chains.pop()) {
    const permit = await backups.deletion.permit(destination, oldest);
    if (!permit) continue;
    await backups.deletion.carryOut(destination, permit);
    return true;
  }
  return false;
}

function noteFailure({ log }: AppState, { kind }: BackupDestination, error: unknown): void {
  log("backup", "prune_fail", { kind, e: errorKind(error) });
}
