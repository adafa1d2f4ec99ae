import { existsSync, realpathSync } from "node:fs";
import { copyFile, stat } from "node:fs/promises";
import { join, sep } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { isFull } from "../server/disk/database.ts";
import { hold } from "../server/disk/hold.ts";
import { counted } from "../server/printed.ts";
import { Unable } from "../server/unable.ts";
import { type CopiedFile, CopiesFolder, contentsOf, dayOf } from "./copies-folder.ts";
import { isDatabase, relayFilesIn } from "./relay-files.ts";

type FilesByPath = ReadonlyMap<string, CopiedFile>;

/** More than any database has. */
const allPages = 0x7fffffff;

/** Copies the relay in this folder to that one, also while it runs. Gives what to say of it. */
export async function copyRelay(folder: string, to: string): Promise<string> {
  if (!existsSync(join(folder, "relay.db")))
    throw new Unable(`There is no relay in ${folder}, so nothing was copied. Is its disk there?`);
  // A folder that is made here could come to lie below a disk that isn't mounted.
  if (!existsSync(to))
    throw new Unable(`There is no folder ${to}. Once its disk is there, make it with: mkdir ${to}`);
  if (`${realpathSync(to)}${sep}`.startsWith(`${realpathSync(folder)}${sep}`))
    throw new Unable(`${to} lies in the relay's own folder. Name one elsewhere, best on another disk.`);
  const copies = new CopiesFolder(to);
  const held = hold(to, 0, `Another copy is just being made in ${to}.`);
  try {
    // What a killed copy has left takes room. Should this fail, a new copy is more urgent: the second call says why.
    await copies.clear().catch(() => {});
    const { isDoubtful, said } = await addCopy(copies, folder);
    await copies.clear();
    if (isDoubtful) throw new Unable(said);
    return said;
  } catch (error) {
    // What was broken off takes no room. Where this fails too, the next copy does it.
    await copies.clear().catch(() => {});
    throw error;
  } finally {
    held.end();
  }
}

async function addCopy(copies: CopiesFolder, folder: string): Promise<{ isDoubtful: boolean; said: string }> {
  const earlier = copies.copies;
  const [last] = earlier;
  const before = earlier.find(({ isDoubtful }) => !isDoubtful);
  const accounts = accountsIn(folder);
  const isDoubtful = accounts * 2 < (before?.accounts ?? 0);
  try {
    const known = new Map(last && copies.read(last.name).files.map((file) => [file.path, file]));
    // Most of it first, since that takes long. After the databases, only those are left that have come meanwhile.
    const first = await takeFiles(copies, folder, known);
    const databases = await takeDatabases(copies, folder);
    const second = await takeFiles(copies, folder, first);
    const files = [...databases, ...new Map([...first, ...second]).values()];
    const name = await copies.add({ number: (last?.number ?? 0) + 1, accounts, isDoubtful, files });
    const made = `Copied ${contentsOf({ accounts, files })} on ${dayOf(name)}, to ${join(copies.folder, name)}`;
    if (!before || !isDoubtful) return { isDoubtful, said: made };
    const said = `${made}
The copy of ${dayOf(before.name)} has ${counted(before.accounts, "account")}. Is ${folder} the right folder, and its disk there?
That copy stays. If so many people have left, begin a new folder for the copies.`;
    return { isDoubtful, said };
  } catch (error) {
    const gone = isFull(error) && (await copies.giveWay({ isDoubtful }));
    if (!gone) throw error;
    const next = await addCopy(copies, folder);
    return { ...next, said: `${next.said}\nThe disk was full, so the copy of ${dayOf(gone)} has gone.` };
  }
}

function accountsIn(folder: string): number {
  const db = new Sqlite(join(folder, "relay.db"));
  try {
    return db.prepare<[], number>("SELECT count(*) FROM accounts").pluck().get() ?? 0;
  } finally {
    db.close();
  }
}

/** Copies files, but not again those that are as they were. */
async function takeFiles(copies: CopiesFolder, folder: string, known: FilesByPath): Promise<FilesByPath> {
  const files = new Map<string, CopiedFile>();
  for (const path of relayFilesIn(folder).filter((path) => !isDatabase(path))) {
    const from = join(folder, path);
    const file = known.get(path);
    try {
      const { size, mtimeMs: changedAt } = await stat(from);
      const isSame = file?.size === size && file.changedAt === changedAt && copies.has(file);
      files.set(
        path,
        isSame ? file : { path, changedAt, ...(await copies.take((to) => copyFile(from, to))) },
      );
    } catch (error) {
      // The relay deletes what has served.
      if (existsSync(from)) throw error;
    }
  }
  return files;
}

/** All as they are at one moment, without holding the relay up. */
async function takeDatabases(copies: CopiesFolder, folder: string) {
  const open = relayFilesIn(folder)
    .filter(isDatabase)
    .map((path) => ({ path, db: new Sqlite(join(folder, path)) }));
  try {
    for (const { db } of open) db.exec("BEGIN; SELECT count(*) FROM sqlite_schema");
    const databases: CopiedFile[] = [];
    for (const { path, db } of open) {
      const write = (to: string) => db.backup(to, { progress: () => allPages });
      databases.push({ path, changedAt: Date.now(), ...(await copies.take(write)) });
    }
    return databases;
  } finally {
    for (const { db } of open) db.close();
  }
}
