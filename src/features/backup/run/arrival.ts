import type { AppState } from "#core/hall.ts";
import { errorKind } from "#platform/log-text.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import { BackupDestError, type BackupDestination, type RemoteBackup } from "../places/destination.ts";

/** Some places show a new file only after a moment. */
const slowToShow = 5000;

/** What was just added to a chain, and what the place had of it before. */
export interface Sent {
  readonly chain: string;
  readonly size: number;
  readonly before: readonly RemoteBackup[];
}

/**
 * Sends what `upload` does. Where the place has all of it, only the answer was lost: that counts as sent, or a whole backup would follow
 * each hour.
 */
export async function send(
  upload: () => Promise<void>,
  destination: BackupDestination,
  sent: Sent,
): Promise<void> {
  try {
    await upload();
  } catch (error) {
    const there = await look(destination, sent).catch(() => undefined);
    if (there?.last?.size !== sent.size) throw error;
  }
}

/**
 * Fails unless a place has the whole chain, which it may lack although it has taken the last part without a complaint. Gives all that
 * the place keeps, or nothing where it can't be asked.
 */
export async function confirmArrival(
  app: AppState,
  destination: BackupDestination,
  sent: Sent,
): Promise<readonly RemoteBackup[] | undefined> {
  const { size } = sent;
  try {
    let { kept, last } = await look(destination, sent);
    if (!last) {
      await app.clock.sleep(slowToShow);
      ({ kept, last } = await look(destination, sent));
    }
    if (last && (last.size === 0 || last.size === size || (await isWhole(app, destination, last, size))))
      return kept;
  } catch (error) {
    unconfirmed(app, destination, error);
    return undefined;
  }
  throw new BackupDestError("cut", "The backup did not arrive there whole. The next try sends a new one.");
}

/** All that the place keeps, and what it has got last, if it has the rest of the chain too. */
async function look(destination: BackupDestination, { before, chain }: Sent) {
  const kept = await destination.list();
  const members = kept.filter(({ name }) => BackupChain.chainOf(name) === chain);
  const isThere = ({ name }: RemoteBackup) => members.some((one) => one.name === name);
  const last = members.find(({ name }) => !before.some((one) => one.name === name));
  return { kept, last: before.every(isThere) ? last : undefined };
}

/**
 * Whether a backup has arrived whole. Not every place tells sizes as they are, so a file is fetched before it is called cut, and then
 * deleted.
 */
async function isWhole(
  app: AppState,
  destination: BackupDestination,
  last: RemoteBackup,
  size: number,
): Promise<boolean> {
  const { deletion, run } = app.backups;
  const { files } = app.program.platform;
  const path = run.workFile("arrived.velmura");
  try {
    await destination.download(last, path);
    if ((await files.stat(path))?.size === size) return true;
    // A place that is full may cut each try, and the next one begins a new chain.
    await deletion.carryOut(destination, deletion.asked({ id: undefined, members: [last] }));
  } catch (error) {
    unconfirmed(app, destination, error);
  } finally {
    await files.remove(path).catch(() => {});
  }
  return false;
}

function unconfirmed({ log }: AppState, { kind }: BackupDestination, error: unknown): void {
  log("backup", "unconfirmed", { kind, e: errorKind(error) });
}
