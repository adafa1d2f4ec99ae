import { existsSync } from "node:fs";
import type { Background } from "../platform.ts";
import type { NodeFiles } from "./files/files.ts";

/** The choice is a file of its own, since the host needs it when no account is open. */
const marker = "keeps-running";

/** Whether the program of this data folder may go on without its window. */
export function mayKeepRunning(folder: string): boolean {
  return existsSync(`${folder}/support/${marker}`);
}

export function nodeBackground(files: NodeFiles, canNotify: () => Promise<boolean>): Background {
  const path = `${files.support}/${marker}`;
  return {
    status: async () => ({ allowed: (await files.stat(path)) !== undefined, canNotify: await canNotify() }),
    allow: (allowed) => (allowed ? files.write(path, new Uint8Array()) : files.remove(path)),
  };
}
