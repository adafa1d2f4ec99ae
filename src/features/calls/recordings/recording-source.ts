import type { AppState } from "#core/hall.ts";
import type { Source } from "#features/media/playing/sources.ts";
import { typeOf } from "./recordings.ts";

/** For a player: a recording is plain on the disk only while it has one. */
export function recordingSource({ calls, program, storage }: AppState, name: string): Source {
  const copies = new Map<string, string>();
  return {
    async open() {
      const recording = calls.recordings.get(name);
      const copy = await calls.recordings.plainCopy(name);
      if (!recording || !copy) return undefined;
      const address = await program.platform.files.addressOf(copy, typeOf(recording));
      copies.set(address, copy);
      return address;
    },
    release(address) {
      void storage.disposeTmp(copies.get(address));
      copies.delete(address);
    },
  };
}
