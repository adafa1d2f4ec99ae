import type { AppState } from "#core/hall.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import { BackupDestError, type BackupDestination, type RemoteBackup } from "../places/destination.ts";

/** What was just added to a chain, and what the place had of it before. */
interface Sent {
  readonly chain: string;
  readonly size: number;
  readonly before: readonly RemoteBackup[];
}

/**
 * Looks whether a place has the whole chain, which it may lack although it has taken the last part without a complaint. Gives all
 * that the place keeps, or nothing while it doesn't show that part yet.
 */
export async function confirmArrival(
  { backups, log }: AppState,
  destination: BackupDestination,
  { before, chain, size }: Sent,
): Promise<readonly RemoteBackup[] | undefined> {
  const { kind } = destination;
  const unconfirmed = (error: unknown) =>
    log("backup", "unconfirmed", { kind, e: error instanceof Error ? error.name : "unknown" });
  const kept = await destination.list().catch(unconfirmed);
  if (!kept) return undefined;
  const members = kept.filter(({ name }) => BackupChain.chainOf(name) === chain);
  const last = members.find(({ name }) => !before.some((one) => one.name === name));
  const isCut = last !== undefined && last.size > 0 && last.size !== size;
  // A place that is full may cut each try, and the next one begins a new chain.
  if (isCut) {
    const permit = backups.deletion.asked({ id: chain, members: [last] });
    await backups.deletion.carryOut(destination, permit).catch(unconfirmed);
  }
  if (isCut || before.some((one) => !members.some(({ name }) => name === one.name)))
    throw new BackupDestError(
      "network",
      "The backup did not arrive there whole. The next try sends a new one.",
    );
  if (!last) log("backup", "not_arrived", { kind });
  return last && kept;
}
