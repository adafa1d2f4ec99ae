import type { AppState } from "#core/hall.ts";
import { BackupChain, madeAt, newestOf, type RemoteChain } from "../chains/backup-chain.ts";
import type { BackupDestination } from "../places/destination.ts";
import type { BaseArchive } from "./chain-member.ts";

/** A computer that still makes backups begins a new chain each month. */
const goneAfter = 180 * 86_400_000;

/**
 * Deletes the chains that a place needn't keep any longer, once it shows the one that it has just been sent. The run goes on
 * when that fails.
 */
export async function pruneBackups(
  app: AppState,
  destination: BackupDestination,
  { chain: sent, size }: BaseArchive,
): Promise<void> {
  const { accountPin, backups, clock, log, orgs } = app;
  const { keepsNewest = false, kind } = destination;
  // Until those open again, nobody knows which backups are still needed.
  if (!destination.canList || orgs.archiveOn || (accountPin.oldBackupsAt ?? 0) > clock.now()) return;
  try {
    const chains = BackupChain.group(await destination.list());
    const arrived = chains.find(({ id }) => id === sent)?.members[0];
    if (!arrived || (arrived.size > 0 && arrived.size !== size))
      return log("backup", "prune_fail", { kind, e: "not_arrived" });
    // It counts as the newest, whatever the clocks said when the others got their names.
    const others = (await backups.spared.deletable(chains)).filter(({ id }) => id !== sent);
    let room = keepsNewest ? 0 : backups.schedule.backupPlan.keep - 1;
    if (others.length <= room) return;
    for (const chain of others) {
      if (!(await isOurs(app, destination, chain)) || room-- > 0) continue;
      for (const member of chain.members) await destination.delete(member);
    }
  } catch (error) {
    log("backup", "prune_fail", { kind, e: error instanceof Error ? error.name : "unknown" });
  }
}

/**
 * Several accounts may have their backups in one folder, and names don't tell whose they are. Its smallest member does. That
 * may be large and far away, so it is fetched once.
 */
export async function isOurs(
  app: AppState,
  destination: BackupDestination,
  chain: RemoteChain,
): Promise<boolean> {
  const { chains } = app.backups;
  const known = await chains.isOwn(chain.id);
  if (known !== undefined) return known;
  // There it is that of another device of the user, which may have chats that aren't here. One that is gone never deletes it.
  if (destination.keepsNewest) return app.clock.now() - madeAt(newestOf(chain)) > goneAfter;
  const isOwn = await opensHere(app, destination, chain);
  await chains.noteWhose(chain.id, isOwn ? "own" : "other");
  return isOwn;
}

async function opensHere(
  app: AppState,
  destination: BackupDestination,
  chain: RemoteChain,
): Promise<boolean> {
  const { archives, run } = app.backups;
  const [smallest = newestOf(chain)] = chain.members.toSorted((a, b) => a.size - b.size);
  const path = run.workFile("outdated.velmura");
  await destination.download(smallest, path);
  const { problem } = await app.program.platform.archives.read({
    ...{ keys: await app.backups.keys.forOpening(), paths: [path] },
    ...{ history: await archives.history(), signal: archives.untilClosed },
  });
  // "gap" is what a change of a chain is when it is alone.
  return problem === undefined || problem === "gap";
}
