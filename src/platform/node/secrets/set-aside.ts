import { setAsideMark } from "../../platform.ts";
import type { NodeFiles } from "../files/files.ts";

const folders = ["documents/velmura", "documents", "support"];

/** What the running program has open, whoever's account it holds: the log, and how other starts find it. */
const stays = ["velmura", "diagnostics", "lock", "host.json", setAsideMark];

/** The names of the keys of all that was set aside. */
export function namesSetAside(files: NodeFiles): Promise<string[]> {
  return entriesOf(files, `${files.root}/set-aside`);
}

/** Makes room for an account that comes back. Without their key, nobody can read these files. */
export async function setAside(files: NodeFiles, key: string): Promise<void> {
  await files.write(`${files.support}/${setAsideMark}`, new Uint8Array());
  await move(files, files.root, `${files.root}/set-aside/${key}`);
}

export async function takeBack(files: NodeFiles, key: string): Promise<void> {
  const place = `${files.root}/set-aside/${key}`;
  await move(files, place, files.root);
  await files.remove(place);
  await files.remove(`${files.support}/${setAsideMark}`);
}

/** The secrets and the name of their key go last: they say to a start after an interrupted one that this isn't done. */
async function move(files: NodeFiles, from: string, to: string): Promise<void> {
  for (const folder of folders) {
    await files.makeFolder(`${to}/${folder}`);
    const names = (await entriesOf(files, `${from}/${folder}`)).filter((name) => !stays.includes(name));
    const isSecret = (name: string) => name.startsWith("secrets");
    for (const name of [...names.filter((one) => !isSecret(one)), ...names.filter(isSecret).sort()])
      await files.rename(`${from}/${folder}/${name}`, `${to}/${folder}/${name}`);
  }
}

async function entriesOf(files: NodeFiles, folder: string): Promise<string[]> {
  return (await files.stat(folder)) ? (await files.list(folder)).map(({ name }) => name) : [];
}
