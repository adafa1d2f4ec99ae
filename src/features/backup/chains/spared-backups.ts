import { Family } from "#core/family.ts";
import type { RemoteBackup } from "../places/destination.ts";
import { BackupChain, madeAt, newestOf, type RemoteChain } from "./backup-chain.ts";

/**
 * A history that had to begin empty has a gap: it lacks what was before, but for what a restored backup has brought back.
 * Backups from the gap may be all that is left of that time, so whatever deletes old ones asks here first.
 */
export class SparedBackups extends Family {
  /** The history is empty: the account has just come to this device, or the file is new in the place of a lost one. */
  async beginGap(): Promise<void> {
    const { backups, clock, secureStore } = this.app;
    const { lastBackupOkAt = 0 } = backups.places;
    // What has ruined a history may have set the clock back, too.
    const now = Math.max(clock.now(), lastBackupOkAt + 1000);
    await secureStore.backupsRestoredUpTo.remove();
    await secureStore.backupChainsSeen.remove();
    // By the second, like the names of backups.
    await secureStore.backupsSparedBefore.save(Math.floor(now / 1000) * 1000);
    // A chain that went on would say that all chats were deleted.
    for (const { id } of backups.places.backupPlaces) await backups.chains.forgetChainState(id);
  }

  /** A backup was brought back from its place. Only a chain holds all that there was: others may lack the media. */
  async noteRestored(backup: RemoteBackup): Promise<void> {
    const { backupsRestoredUpTo, backupsSparedBefore } = this.app.secureStore;
    const [chain, made] = [BackupChain.chainOf(backup.name), madeAt(backup)];
    if (chain === undefined) return;
    // What was made since is that of another device, which goes on with it.
    if (made < (await backupsSparedBefore.read())) await this.app.backups.chains.noteWhose(chain, "own");
    if (made > (await backupsRestoredUpTo.read())) await backupsRestoredUpTo.save(made);
  }

  /** Those of these chains that hold nothing from the gap. Another device may have gone on with one that began in it. */
  async deletable(chains: readonly RemoteChain[]): Promise<RemoteChain[]> {
    const { backupsRestoredUpTo, backupsSparedBefore } = this.app.secureStore;
    const [from, to] = [await backupsRestoredUpTo.read(), await backupsSparedBefore.read()];
    return chains.filter((chain) => madeAt(newestOf(chain)) <= from || madeAt(oldestOf(chain)) >= to);
  }
}

function oldestOf({ members }: RemoteChain): RemoteBackup {
  return members[0] as RemoteBackup;
}
