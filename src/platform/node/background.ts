import { existsSync } from "node:fs";
import type { Background, LoginState } from "../platform.ts";
import type { NodeFiles } from "./files/files.ts";

/** The choice is a file of its own, since the host needs it when no account is open. */
const marker = "keeps-running";

/** Whether the program of this data folder may go on without its window. */
export function mayKeepRunning(folder: string): boolean {
  return existsSync(`${folder}/support/${marker}`);
}

/** What starts this program when the user logs in. */
export interface LoginItem {
  state(): Promise<LoginState>;
  /** Writes it, or removes it. */
  set(wanted: boolean): Promise<void>;
}

export function nodeBackground(
  files: NodeFiles,
  canNotify: () => Promise<boolean>,
  loginItem: LoginItem | undefined,
): Background {
  const path = `${files.support}/${marker}`;
  return {
    status: async () => ({
      allowed: (await files.stat(path)) !== undefined,
      canNotify: await canNotify(),
      login: await loginItem?.state(),
    }),
    async allow(allowed) {
      // Of the two, the marker decides, so it is the last to come and the first to go.
      if (!allowed) await files.remove(path);
      await loginItem?.set(allowed);
      if (allowed) await files.write(path, new Uint8Array());
    },
  };
}
