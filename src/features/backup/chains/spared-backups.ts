import { Family } from "#core/family.ts";
import { madeAt, newestOf, oldestOf, type RemoteChain } from "./backup-chain.ts";

/**
 * A history that had to begin empty, or is an older copy, has a gap: it lacks what was before, but for what a restored backup has
 * brought back. Backups from the gap may be all that is left of that time, so whatever deletes old ones asks here first.
 */
export class SparedBackups extends Family {
  /** The history or the rows are empty: the account has just come to this device, or the file is new in the place of a lost one. */
  async beginGap(): Promise<void> {
    const { backups, clock, secureStore } = this.app;
    const { lastBackupOkAt = 0 } = backups.places;
    // What has ruined a history may have set the clock back, too.
    const now = Math.max(clock.now(), lastBackupOkAt + 1000);
    await secureStore.backupsRestoredUpTo.remove();
    await secureStore.backupChainsSeen.remove();
    await this.spareBefore(now);
    // A chain that went on would say that all chats were deleted.
    for (const { id } of backups.places.backupPlaces) await backups.chains.forgetChainState(id);
  }

  /** Spares the backups from before this time, since they hold what this history lacks. */
  spareBefore(time: number): Promise<void> {
    // By the second, like the names of backups.
    return this.app.secureStore.backupsSparedBefore.save(Math.floor(time / 1000) * 1000);
  }

  /**
   * A chain was brought back from its place, up to its last member here. Other backups may lack the media, and a chain that was
   * begun after the gap says nothing of it. One that isn't whole may still hold what nobody else has.
   */
  async noteRestored(chain: RemoteChain, isWhole: boolean): Promise<void> {
    const { backupsRestoredUpTo, backupsSparedBefore } = this.app.secureStore;
    const made = madeAt(newestOf(chain));
    const end = await backupsSparedBefore.read();
    if (chain.id === undefined || madeAt(oldestOf(chain)) >= end) return;
    // What was added since is from another device, which goes on with it.
    if (isWhole && made < end) await this.app.backups.chains.noteRestored(chain.id, made);
    if (made > (await backupsRestoredUpTo.read())) await backupsRestoredUpTo.save(made);
  }

  /** Whether it holds nothing from the gap. Another device may have gone on with one that began in it. */
  async isDeletable(chain: RemoteChain): Promise<boolean> {
    const { backupsRestoredUpTo, backupsSparedBefore } = this.app.secureStore;
    const from = await backupsRestoredUpTo.read();
    const to = await backupsSparedBefore.read();
    return madeAt(newestOf(chain)) <= from || madeAt(oldestOf(chain)) >= to;
  }
}
