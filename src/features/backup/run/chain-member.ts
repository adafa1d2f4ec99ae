import type { AppState } from "#core/hall.ts";
import type { ChainFacts, WrittenArchive } from "#platform/archives.ts";
import { logError } from "#platform/log-error.ts";
import { isFullDisk } from "#platform/platform.ts";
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
import { confirmArrival, type Sent, send } from "./arrival.ts";
import type { Run } from "./backup-run.ts";
import { makingRoom, pruneBackups } from "./prune.ts";

export const notBuilt = "The backup could not be made on this device. Check that there is free space.";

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

/** Why a place needs a whole backup, for the log. "closed": its chain is long enough, and goes on only where the new one can't begin. */
type Why = "none" | "closed" | "store" | "broken" | "chain_full" | "no_rows";

/** What a place has of this device, which may go on there. */
interface Chain {
  readonly facts: ChainFacts;
  readonly members: readonly RemoteBackup[];
}

/** A place that is being sent its backup. */
interface Sending {
  readonly app: AppState;
  readonly place: BackupPlace;
  readonly destination: BackupDestination;
  readonly run: Run;
  readonly onProgress: OnProgress;
}

/** Gives how many bytes went. */
export async function sendBackup(
  app: AppState,
  place: BackupPlace,
  run: Run,
  onProgress: OnProgress,
): Promise<number> {
  const destination = await app.backups.places.destinationOf(place);
  if (destination.canList) return sendChainMember({ app, place, destination, run, onProgress });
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
async function sendChainMember(sending: Sending): Promise<number> {
  const { app, place, run } = sending;
  const { places } = app.backups;
  const chain = await chainAt(sending);
  if (typeof chain === "string") return sendWhole(sending, chain);
  const { missedWhole = 0 } = places.placeStatus.get(place.id) ?? {};
  if (!BackupChain.closeChain(chain.facts, run.startedAt, missedWhole))
    return (await sendChanges(sending, chain)) ?? sendWhole(sending, "chain_full");
  try {
    return await sendWhole(sending, "closed", chain);
  } catch (error) {
    // There may be no room for it, here or there. A chain that grows long is better than no fresh backup.
    const sent = await sendChanges(sending, chain);
    if (sent === undefined) throw error;
    await places.addToStatus(place.id, { missedWhole: run.startedAt });
    return sent;
  }
}

/** The chain that this device goes on with, or why it can't. */
async function chainAt({ app, destination, place, run }: Sending): Promise<Chain | Why> {
  const { backup, key, startedAt } = run;
  const { chains, places, spared } = app.backups;
  const { archives } = app.program.platform;
  // Asked first: or a whole backup would be sealed each hour for a place that can't be reached for weeks.
  const kept = await destination.list();
  const onItsWay = await archives.chainIn({ key, state: chains.pathOnItsWay(place.id) });
  // The last backup has arrived, although its run never heard of that.
  if (onItsWay && hasAll(membersOf(onItsWay, kept), onItsWay)) await chains.noteArrived(place.id);
  const facts = await archives.chainIn({ key, state: chains.pathFor(place.id) });
  if (!facts) return "none";
  // Only the latest are remembered, and a place that fails for days brings a new one with each try.
  await chains.noteWhose(facts.chain, "device");
  const members = membersOf(facts, kept);
  const { lastTry = 0, named = 0 } = places.placeStatus.get(place.id) ?? {};
  // The disk was set back to an older copy, and what this device has sent since isn't in its history.
  if (members.length !== facts.seq + 1 && members.some((one) => madeAt(one) > Math.max(lastTry, named)))
    await spared.spareBefore(startedAt);
  // A restore takes them from the last part alone, and those before have them.
  if (!backup.hasRows) return "no_rows";
  if (destination.keepsChains && !(await destination.keepsChains())) return "store";
  return hasAll(members, facts) ? { facts, members } : "broken";
}

/** Begins a chain. `before` is the one that it follows, which stays until then. */
async function sendWhole(sending: Sending, why: Why, before?: Chain): Promise<number> {
  const { app, destination, onProgress, place, run } = sending;
  const { chain, path, size, state } = await built(app, run.base());
  // Before it is there: if the answer is lost, nothing else would tell whose it is, and nobody would delete it.
  await app.backups.chains.noteWhose(chain, "device");
  const name = BackupNames.make(run.startedAt, chain);
  const upload = () => destination.upload(path, name, onProgress);
  const kept = await deliver(sending, { upload, state, chain, size, before: [] }, before?.facts.chain);
  if (kept) await pruneBackups(app, destination, kept, chain);
  app.log("backup", "place_ok", { kind: place.kind, mode: "base", why, mb: inMb(size) });
  return size;
}

/** Nothing where the place takes no more of this chain. */
async function sendChanges(sending: Sending, { facts, members }: Chain): Promise<number | undefined> {
  const { app, destination, onProgress, place, run } = sending;
  const { archives, chains, places } = app.backups;
  const { backup, key, startedAt } = run;
  const { chain } = facts;
  const { kind } = place;
  const seq = facts.seq + 1;
  const path = app.backups.run.workFile(`${place.id}-${seq}.velmura`);
  const state = app.backups.run.workFile(`${place.id}-${seq}.state`);
  const how = { key, path, since: chains.pathFor(place.id), startedAt, state };
  const { files, messages: msgs, size, unchanged } = await built(app, archives.writeArchive(backup, how));
  if (unchanged) {
    app.log("backup", "place_ok", { kind, mode: "unchanged", seq: facts.seq });
    return 0;
  }
  // Names count by the second, and one that is taken would be replaced.
  const time = Math.max(startedAt, ...members.map((member) => madeAt(member) + 1000));
  // If this is cut off once the place has it, the next run mustn't take it for a sign that the disk was set back.
  await places.addToStatus(place.id, { named: time });
  const upload = () => destination.upload(path, BackupNames.make(time, chain), onProgress);
  try {
    await deliver(sending, { upload, state, chain, size, before: members }, chain);
  } catch (error) {
    if (error instanceof BackupDestError && error.code === "chain") return undefined;
    throw error;
  }
  app.log("backup", "place_ok", { kind, mode: "delta", seq, msgs, files, kb: Math.floor(size / 1024) });
  return size;
}

/**
 * Sends the next part of a chain. Its state is on the disk before the place has it, so that a run which is cut off in between needn't
 * begin a new chain. `sound` is a chain that the place has in full. Gives all that it keeps, or nothing where it can't be asked.
 */
async function deliver(
  { app, destination, place }: Sending,
  part: Sent & { upload: () => Promise<void>; state: string },
  sound?: string,
): Promise<readonly RemoteBackup[] | undefined> {
  const { chains, places } = app.backups;
  const { archives } = app.program.platform;
  await archives.keepState({ from: part.state, to: chains.pathOnItsWay(place.id) });
  const { failsFor = 0 } = places.placeStatus.get(place.id) ?? {};
  const coming = { failsFor, isWhole: part.before.length === 0, sound };
  const kept = await makingRoom(app, destination, coming, async () => {
    await send(part.upload, destination, part);
    return confirmArrival(app, destination, part);
  });
  if (kept) await chains.noteArrived(place.id);
  return kept;
}

function membersOf({ chain }: ChainFacts, kept: readonly RemoteBackup[]): RemoteBackup[] {
  return kept.filter(({ name }) => BackupChain.chainOf(name) === chain);
}

/** Whether all parts of the chain are there, as far as the place tells sizes. */
function hasAll(members: readonly RemoteBackup[], { baseBytes, deltaBytes, seq }: ChainFacts): boolean {
  const sizes = members.map(({ size }) => size);
  const isWhole = sizes.includes(0) || sizes.reduce((sum, size) => sum + size, 0) === baseBytes + deltaBytes;
  return members.length === seq + 1 && isWhole;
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
    throw new BackupDestError(
      "build",
      isFullDisk(error) ? notBuilt : "The backup could not be made on this device.",
    );
  }
}
