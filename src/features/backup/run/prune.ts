import type { AppState } from "#core/hall.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import type { BackupDestination } from "../places/destination.ts";
import type { BaseArchive } from "./chain-member.ts";

/**
 * Deletes the chains that a place needn't keep any longer, once it shows the one that it has just been sent. The run goes on
 * when that fails.
 */
export async function pruneBackups(
  { backups, log }: AppState,
  destination: BackupDestination,
  { chain: sent, size }: BaseArchive,
): Promise<void> {
  const { keepsNewest = false, kind } = destination;
  if (!destination.canList) return;
  try {
    const chains = BackupChain.group(await destination.list());
    const arrived = chains.find(({ id }) => id === sent)?.members[0];
    if (!arrived || (arrived.size > 0 && arrived.size !== size))
      return log("backup", "prune_fail", { kind, e: "not_arrived" });
    // It counts as the newest, whatever the clocks said when the others got their names.
    let room = keepsNewest ? 0 : backups.schedule.backupPlan.keep - 1;
    for (const chain of chains) {
      if (chain.id === sent) continue;
      const permit = await backups.deletion.permit(destination, chain);
      if (!permit || ((await backups.chains.isOfDevice(chain.id)) && room-- > 0)) continue;
      await backups.deletion.carryOut(destination, permit);
    }
  } catch (error) {
    log("backup", "prune_fail", { kind, e: error instanceof Error ? error.name : "unknown" });
  }
}
