import type { AppState } from "#core/hall.ts";
import { BackupChain, madeAt, newestOf, type RemoteChain } from "../chains/backup-chain.ts";
import type { BackupDestination } from "../places/destination.ts";

/** Deletes the chains that a place needn't keep any longer. The run goes on when that fails. */
export async function pruneBackups(app: AppState, destination: BackupDestination): Promise<void> {
  const { accountPin, backups, clock, log, secureStore } = app;
  // Until those open again, nobody knows which backups are still needed.
  if (!destination.canList || (accountPin.oldBackupsAt ?? 0) > clock.now()) return;
  const spared = await secureStore.backupsSparedBefore.read();
  try {
    const chains = BackupChain.group(await destination.list());
    for (const { members } of outdated(chains, backups.schedule.backupPlan.keep, spared))
      for (const member of members) await destination.delete(member);
  } catch (error) {
    log("backup", "prune_fail", {
      kind: destination.kind,
      e: error instanceof Error ? error.name : "unknown",
    });
  }
}

/** Those that end before `spared` stay: whoever came back with their words may still want one of them. */
export function outdated(chains: readonly RemoteChain[], keep: number, spared: number): RemoteChain[] {
  return chains.slice(keep).filter((chain) => madeAt(newestOf(chain)) >= spared);
}
