import type { AppState } from "#core/hall.ts";
import type { ChainFacts, WrittenArchive } from "#platform/archives.ts";
import { logError } from "#platform/log-error.ts";
import { inMb, isTooMuch, tooMany } from "../archive/backup-archives.ts";
import { BackupChain, madeAt } from "../chains/backup-chain.ts";
import { BackupNames } from "../places/backup-names.ts";
import {
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../places/destination.ts";
import type { BackupPlace } from "../places/place.ts";
import { confirmArrival, send } from "./arrival.ts";
import type { Run } from "./backup-run.ts";
import { pruneBackups } from "./prune.ts";

/** A whole backup, ready to be sent. */
export interface SealedArchive {
  readonly path: string;
  readonly size: number;
}

/** One that begins a chain. */
export interface BaseArchive extends SealedArchive {
  /** What its chain's state is once it has arrived. */
  readonly state: string;
  readonly chain: string;
}

/** Why a place needs a whole backup, for the log. */
type Why = "none" | "closed" | "store" | "broken" | "chain_full" | "no_rows";

/** Gives how many bytes went. */
export async function sendBackup(
  app: AppState,
  place: BackupPlace,
  run: Run,
  onProgress: OnProgress,
): Promise<number> {
  const destination = await app.backups.places.destinationOf(place);
  if (destination.canList) return sendChainMember(app, place, destination, run, onProgress);
  // Nobody can put a chain together again from there.
  const mail = async (letter: Promise<SealedArchive>) => {
    const { path, size } = await built(app, letter);
    await destination.upload(path, BackupNames.make(run.startedAt), onProgress);
    return size;
  };
  const size = await mail(run.letter()).catch((error) => {
    // Some providers take less than others.
    if (error instanceof BackupDestError && error.code === "too_large") return mail(run.shortLetter());
    throw error;
  });
  app.log("backup", "place_ok", { kind: place.kind, mode: "full" });
  return size;
}

/** Sends a place what has changed since its last backup, or all where that can't go on. */
async function sendChainMember(
  app: AppState,
  place: BackupPlace,
  destination: BackupDestination,
  run: Run,
  onProgress: OnProgress,
): Promise<number> {
  const sent = await sendDelta(app, place, destination, run, onProgress);
  if (typeof sent === "number") return sent;

  const base = await built(app, run.base());
  const { chain, size, state } = base;
  // Before it is there: if the answer is lost, nothing else would tell whose it is, and nobody would delete it.
  await app.backups.chains.noteWhose(chain, "device");
  const name = BackupNames.make(run.startedAt, chain);
  const whole = { chain, size, before: [] };
  await send(() => destination.upload(base.path, name, onProgress), destination, whole);
  await app.program.platform.archives.keepState({ from: state, to: app.backups.chains.pathFor(place.id) });
  const kept = await confirmArrival(app, destination, whole);
  if (kept) await pruneBackups(app, destination, kept, chain);
  app.log("backup", "place_ok", { kind: place.kind, mode: "base", why: sent, mb: inMb(size) });
  return size;
}

async function sendDelta(
  app: AppState,
  { id: placeId, kind }: BackupPlace,
  destination: BackupDestination,
  { backup, key, startedAt }: Run,
  onProgress: OnProgress,
): Promise<number | Why> {
  const { archives } = app.program.platform;
  // Asked first: or a whole backup would be sealed each hour for a place that can't be reached for weeks.
  const kept = await destination.list();
  const since = app.backups.chains.pathFor(placeId);
  const last = await archives.chainIn({ key, state: since });
  if (!last) return "none";
  // Only the latest are remembered, and a place that fails for days brings a new one with each try.
  await app.backups.chains.noteWhose(last.chain, "device");
  const members = kept.filter(({ name }) => BackupChain.chainOf(name) === last.chain);
  const isOther = members.length !== last.seq + 1;
  const { places } = app.backups;
  const status = places.placeStatus.get(placeId);
  // The disk was set back to an older copy, and what this device has sent since isn't in its history.
  const knownUpTo = Math.max(status?.lastTry ?? 0, status?.named ?? 0);
  if (isOther && members.some((one) => madeAt(one) > knownUpTo))
    await app.backups.spared.spareBefore(startedAt);
  if (BackupChain.closeChain(last, startedAt)) return "closed";
  // A restore takes them from the last part alone, and those before have them.
  if (!backup.hasRows) return "no_rows";
  if (destination.keepsChains && !(await destination.keepsChains())) return "store";
  if (isOther || isCut(members, last)) return "broken";

  const seq = last.seq + 1;
  const path = app.backups.run.workFile(`${placeId}-${seq}.velmura`);
  const state = app.backups.run.workFile(`${placeId}-${seq}.state`);
  const written = await built(
    app,
    app.backups.archives.writeArchive(backup, { key, path, since, startedAt, state }),
  );
  const { files, messages: msgs, size, unchanged } = written;
  if (unchanged) {
    app.log("backup", "place_ok", { kind, mode: "unchanged", seq: last.seq });
    return 0;
  }
  const changes = { chain: last.chain, size, before: members };
  try {
    // Names count by the second, and one that is taken would be replaced.
    const time = Math.max(startedAt, ...members.map((member) => madeAt(member) + 1000));
    // If this is cut off once the place has it, the next run mustn't take it for a sign that the disk was set back.
    await places.noteStatuses(new Map([[placeId, { ...status, named: time }]]));
    const name = BackupNames.make(time, last.chain);
    await send(() => destination.upload(path, name, onProgress), destination, changes);
    await archives.keepState({ from: state, to: since });
  } catch (error) {
    if (error instanceof BackupDestError && error.code === "chain") return "chain_full";
    throw error;
  }
  await confirmArrival(app, destination, changes);
  app.log("backup", "place_ok", { kind, mode: "delta", seq, msgs, files, kb: Math.floor(size / 1024) });
  return size;
}

/** Some of what was sent is no longer there in full. A place may not tell sizes. */
function isCut(members: readonly RemoteBackup[], { baseBytes, deltaBytes }: ChainFacts): boolean {
  const sizes = members.map(({ size }) => size);
  return !sizes.includes(0) && sizes.reduce((sum, size) => sum + size, 0) !== baseBytes + deltaBytes;
}

async function built<T extends WrittenArchive | SealedArchive>(
  app: AppState,
  archive: Promise<T>,
): Promise<T> {
  try {
    return await archive;
  } catch (error) {
    logError(app.log, "backup_build", error);
    if (isTooMuch(error)) throw new BackupDestError("too_many", tooMany);
    throw new BackupDestError("build", "The backup could not be made on this device.");
  }
}
