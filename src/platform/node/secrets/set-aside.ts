import { dirname } from "node:path";
import { day } from "#core/durations.ts";
import { type FileFacts, setAsideMark } from "../../platform.ts";
import type { NodeFiles } from "../files/files.ts";

/** The file in `support` that names this folder's key in the key ring. */
export const keyName = "secrets.ring";

const folders = ["documents/velmura", "documents", "support"];

/** What the running program has open, whoever's account it holds: the log, and how other starts find it. */
const stays = ["velmura", "diagnostics", "lock", "host.json", setAsideMark];

/** Another desktop may have the key. After so long, nobody goes back to it. */
const longestWait = 365 * day;

/** The names of the keys of all that was set aside. */
export async function namesSetAside(files: NodeFiles): Promise<string[]> {
  return (await entriesOf(files, placeOf(files))).map(({ name }) => name);
}

/** Makes room for an account that comes back. Without their key, nobody can read these files. */
export async function setAside(files: NodeFiles, key: string): Promise<void> {
  await files.write(`${files.support}/${setAsideMark}`, new Uint8Array());
  // What a kill has left there is in the clear, and only an account that opens sweeps it.
  for (const { kind, name } of await entriesOf(files, files.documents))
    if (kind === "folder") await files.remove(`${files.documents}/${name}/tmp`);
  for (const path of await pathsIn(files, files.root))
    await move(files, path, files.root, placeOf(files, key));
}

/** Takes files back from where they were set aside, with what an interrupted start has left on either side. */
export async function takeBack(files: NodeFiles, key: string): Promise<void> {
  const place = placeOf(files, key);
  if (!(await files.stat(place))) return;
  for (const path of (await pathsIn(files, place)).toReversed()) await move(files, path, place, files.root);
  await files.remove(place);
  await files.remove(`${files.support}/${setAsideMark}`);
}

export async function dropOld(files: NodeFiles, now: number): Promise<void> {
  for (const { name, modifiedAt } of await entriesOf(files, placeOf(files)))
    if (now - modifiedAt > longestWait) await files.remove(placeOf(files, name));
}

function placeOf(files: NodeFiles, key = ""): string {
  return `${files.root}/set-aside/${key}`;
}

/**
 * In the order in which they are set aside. The name of the key is the last, and the first to come back: as long as it is there, the
 * next start knows whose files these are, and ends what was interrupted.
 */
async function pathsIn(files: NodeFiles, root: string): Promise<string[]> {
  const paths: string[] = [];
  for (const folder of folders)
    for (const { name } of await entriesOf(files, `${root}/${folder}`))
      if (!stays.includes(name)) paths.push(`${folder}/${name}`);
  const isKey = (path: string) => path === `support/${keyName}`;
  return paths.sort((a, b) => Number(isKey(a)) - Number(isKey(b)));
}

async function move(files: NodeFiles, path: string, from: string, to: string): Promise<void> {
  await files.makeFolder(dirname(`${to}/${path}`));
  await files.rename(`${from}/${path}`, `${to}/${path}`);
}

async function entriesOf(files: NodeFiles, folder: string): Promise<FileFacts[]> {
  return (await files.stat(folder)) ? files.list(folder) : [];
}
