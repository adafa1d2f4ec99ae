import type { AppState } from "#core/hall.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import type { BackupDestination, RemoteBackup } from "../places/destination.ts";

/**
 * Deletes the chains that a place needn't keep any longer, since it has just been sent the first part of a new one. The run goes on
 * when that fails.
 */
export async function pruneBackups(
  { backups, log }: AppState,
  destination: BackupDestination,
  kept: readonly RemoteBackup[],
  sent: string,
): Promise<void> {
  const { keepsNewest = false, kind } = destination;
  try {
    // It counts as the newest, whatever the clocks said when the others got their names.
    let room = keepsNewest ? 0 : backups.schedule.backupPlan.keep - 1;
    for (const chain of BackupChain.group(kept)) {
      if (chain.id === sent) continue;
      const permit = await backups.deletion.permit(destination, chain);
      if (!permit || ((await backups.deletion.isOwn(chain)) && room-- > 0)) continue;
      await backups.deletion.carryOut(destination, permit);
    }
  } catch (error) {
    log("backup", "prune_fail", { kind, e: error instanceof Error ? error.name : "unknown" });
  }
}
