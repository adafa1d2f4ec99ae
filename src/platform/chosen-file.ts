import { type ChosenFile, PlatformError } from "./platform.ts";

/** For what a chooser, a paste or a drop gives, and for what was made in memory. */
export function chosenFile(file: File): ChosenFile {
  const { name, type, size } = file;
  return {
    name,
    type,
    size,
    content: file,
    async read(from = 0, length = size) {
      try {
        return new Uint8Array(await file.slice(from, from + length).arrayBuffer());
      } catch {
        throw new PlatformError("gone", "the chosen file can't be read any more");
      }
    },
  };
}
