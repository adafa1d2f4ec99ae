import { chosenFile } from "#platform/chosen-file.ts";
import type { ChosenFile } from "#platform/platform.ts";

/** What a drop or a paste brought. */
export interface Transferred {
  readonly files: readonly ChosenFile[];
  /** Only their number: a folder can't be sent. */
  readonly folders: number;
}

/** Call it within the event: afterwards the browser empties the transfer. */
export function filesOf({ items }: DataTransfer): Transferred {
  const all = [...items].filter(({ kind }) => kind === "file");
  const files = all.filter((item) => !item.webkitGetAsEntry()?.isDirectory);
  return {
    files: files.flatMap((item) => item.getAsFile() ?? []).map(chosenFile),
    folders: all.length - files.length,
  };
}
