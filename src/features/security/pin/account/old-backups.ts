import type { AppState } from "#core/hall.ts";
import { RelayException, RelayOldBackupsNotYet } from "#net/api/relay-errors.ts";

/** Asks the relay for what opens the backups from before a reset, which it gives out from this time on. */
export async function fetchOldBackups(app: AppState, at: number): Promise<void> {
  const { accountPin, log, relay, secureStore } = app;
  try {
    const shares = await relay.previousShare();
    // The relay has just named the time. So it was cancelled meanwhile, or something else on the way has answered.
    if (!shares) return;
    await secureStore.keepEarlierShares([shares.share, ...shares.former]);
    log("backup", "old_share_back");
    await secureStore.oldBackupsTaken.save(at);
    await accountPin.noteOldBackups(undefined);
  } catch (error) {
    // Any failure is made up for with the next refresh. The same time once more would have it ask again at once, and for ever.
    if (error instanceof RelayOldBackupsNotYet) {
      if (error.availableAt !== at) await accountPin.noteOldBackups(error.availableAt);
    } else if (!(error instanceof RelayException)) throw error;
  }
}
