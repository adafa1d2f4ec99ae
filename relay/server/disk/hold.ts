import { FolderHold } from "#platform/node/files/folder-hold.ts";
import { Unable } from "../unable.ts";
import { isBusy } from "./database.ts";

/** Waits while another program has the folder. When that lasts, it says why nothing can be done. */
export function hold(folder: string, waitMs: number, whenTaken: string): FolderHold {
  try {
    return new FolderHold(folder, waitMs);
  } catch (error) {
    throw isBusy(error) ? new Unable(whenTaken) : error;
  }
}
