/*
 * Turns the files that the host lends into ones whose content is fetched only by `open`. Names and
 * sizes are known before that.
 */
import type { HostHandedFiles, LentFiles } from "../bridge/surface.ts";
import { chosenFile } from "../chosen-file.ts";
import { type HandedFiles, PlatformError, type WaitingFiles } from "../platform.ts";

export function pageHandedFiles(host: HostHandedFiles): HandedFiles {
  return {
    follow: (tell) => host.follow(tell),
    take: async () => waitingAt(await host.take()),
  };
}

/** The host has the files, and gives this page an address for each. */
export function waitingAt({ files, folders }: LentFiles): WaitingFiles {
  return {
    folders,
    files: files.map(({ name, size, address }) => ({
      name,
      size,
      async open() {
        // Each call fetches the whole file again into memory. An address that answers with an
        // error status counts as "gone".
        const answer = await fetch(address);
        if (!answer.ok) throw new PlatformError("gone", "the file can't be read any more");
        return chosenFile(new File([await answer.blob()], name));
      },
    })),
  };
}
