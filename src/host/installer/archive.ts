import { mkdir, open, readdir } from "node:fs/promises";
import { join } from "node:path";
import { extract, list, type ReadEntry } from "tar";

/** Whether a package can be read, is a program, and holds nothing but files and folders that stay inside its folder. */
export async function isSoundPackage(file: string): Promise<boolean> {
  const entries: Pick<ReadEntry, "path" | "type">[] = [];
  try {
    await list({ file, strict: true, onReadEntry: ({ path, type }) => entries.push({ path, type }) });
  } catch {
    return false;
  }
  const has = (name: string) => entries.some(({ path }) => path === name);
  return entries.every(staysInside) && has("package.json") && has("package-lock.json");
}

function staysInside({ path, type }: Pick<ReadEntry, "path" | "type">): boolean {
  const leaves = /^\/|[\\:]/.test(path) || path.split("/").includes("..");
  return !leaves && (type === "File" || type === "Directory");
}

/** Returns once all of it is on disk, so that no pointer leads to files which a power cut has emptied. */
export async function unpack(file: string, folder: string): Promise<void> {
  await mkdir(folder);
  await extract({ file, cwd: folder, strict: true, preserveOwner: false });
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const unpacked = await open(join(entry.parentPath, entry.name), "r+");
    await unpacked.sync().finally(() => unpacked.close());
  }
}
