import { existsSync, mkdirSync, renameSync, statSync } from "node:fs";
import { chmod, copyFile, link, rm, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { synced } from "../server/disk/files.ts";
import { hold } from "../server/disk/hold.ts";
import { counted } from "../server/printed.ts";
import { Unable } from "../server/unable.ts";
import { type CopiedFile, CopiesFolder, contentsOf, dayOf, digestOf, freeNameIn } from "./copies-folder.ts";
import { notePutBack } from "./put-back-note.ts";
import { isDatabase, topIn } from "./relay-files.ts";

/** A relay that was told to stop may still be ending. */
const endingMs = 1000;

/** Puts the newest copy of a folder back, or the one that is named. Gives what to say of it. */
export async function putBackRelay(folder: string, from: string): Promise<string> {
  const { copies, name, left } = chosen(from);
  const list = copies.read(name);
  const isRunning = `A relay runs on ${folder}. Stop it first, as with: sudo systemctl stop velmura`;
  const held = hold(folder, endingMs, isRunning);
  const incoming = join(folder, "incoming");
  try {
    await rm(incoming, { recursive: true, force: true });
    const lost = await layOut(copies, list.files, folder, incoming);
    notePutBack(incoming, name);
    const aside = swap(folder, incoming);
    return [
      `The copy of ${dayOf(name)} is back in ${folder}, with ${contentsOf(list)}.`,
      ...(lost > 0 ? [`${counted(lost, "file")} of it can't be read any more, and won't be there.`] : []),
      ...(aside ? [`What was there lies in ${aside}. Delete that once all is well.`] : []),
      ...left,
    ].join("\n");
  } finally {
    await rm(incoming, { recursive: true, force: true }).finally(() => held.end());
  }
}

interface Chosen {
  readonly copies: CopiesFolder;
  readonly name: string;
  /** What to say of a newer one that wasn't taken. */
  readonly left: string[];
}

function chosen(from: string): Chosen {
  const facts = statSync(from, { throwIfNoEntry: false });
  if (!facts) throw new Unable(`There is nothing at ${from}, so all stays as it is. Is its disk there?`);
  const copies = new CopiesFolder(facts.isFile() ? dirname(from) : from);
  const all = copies.copies;
  if (facts.isFile()) {
    const name = basename(from);
    if (all.some((copy) => copy.name === name)) return { copies, name, left: [] };
    throw new Unable(`${from} is no copy that can be read, so all stays as it is.`);
  }
  const [newest] = all;
  const sound = all.find(({ isDoubtful }) => !isDoubtful) ?? newest;
  if (!newest || !sound)
    throw new Unable(`There is no copy in ${from} that this user can read, so all stays as it is.`);
  if (sound === newest) return { copies, name: sound.name, left: [] };
  const at = join(from, newest.name);
  const left = `The copy of ${dayOf(newest.name)} has only ${counted(newest.accounts, "account")}. To have that one, name it: ${at}`;
  return { copies, name: sound.name, left: [left] };
}

/** Gives how many files the copy no longer has as they were. Without a database, nothing is put back. */
async function layOut(
  copies: CopiesFolder,
  files: readonly CopiedFile[],
  folder: string,
  incoming: string,
): Promise<number> {
  let lost = 0;
  for (const file of files) {
    const to = join(incoming, file.path);
    mkdirSync(dirname(to), { recursive: true, mode: 0o700 });
    if (await linked(join(folder, file.path), to, file)) continue;
    const kept = copies.pathOf(file.digest);
    if (existsSync(kept)) await copyFile(kept, to);
    if (existsSync(to) && (await digestOf(to)) === file.digest) {
      await chmod(to, 0o600);
      await utimes(to, new Date(), new Date(file.changedAt));
      await synced(to);
      continue;
    }
    if (isDatabase(file.path))
      throw new Unable(`${file.path} is damaged in this copy, so all stays as it is. Name an earlier one.`);
    await rm(to, { force: true });
    lost++;
  }
  return lost;
}

/** A sealed file never changes. One that is there still takes no room again. */
async function linked(there: string, to: string, { path, size, digest }: CopiedFile): Promise<boolean> {
  const isSealed = path.includes("/") && !isDatabase(path);
  if (!isSealed || statSync(there, { throwIfNoEntry: false })?.size !== size) return false;
  try {
    if ((await digestOf(there)) !== digest) return false;
    await link(there, to);
    return true;
  } catch {
    // Some disks have no second names, or it can't be read.
    return false;
  }
}

/** By this file, one knows a relay. It goes first and comes last, so that a power cut never leaves one that is half of each. */
const heart = "relay.db";
const heartFirst = (names: string[]) => names.sort((a, b) => Number(b === heart) - Number(a === heart));

/** Gives where everything is that was there. */
function swap(folder: string, incoming: string): string | undefined {
  const before = heartFirst(topIn(folder));
  const aside = join(folder, freeNameIn(folder, "set-aside-"));
  if (before.length > 0) mkdirSync(aside, { mode: 0o700 });
  const moves = [
    ...before.map((name) => [join(folder, name), join(aside, name)] as const),
    ...heartFirst(topIn(incoming))
      .reverse()
      .map((name) => [join(incoming, name), join(folder, name)] as const),
  ];
  const done: typeof moves = [];
  try {
    for (const move of moves) {
      renameSync(...move);
      done.push(move);
    }
  } catch (error) {
    for (const [from, to] of done.reverse()) renameSync(to, from);
    throw error;
  }
  return before.length > 0 ? aside : undefined;
}
