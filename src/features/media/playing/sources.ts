import type { AppState } from "#core/hall.ts";
import type { Message } from "#records/message.ts";

/** Where a player gets what it plays. */
export interface Source {
  /** An address that this window can load; nothing when the media can't be had. The signal says that it isn't wanted any more. */
  open(unwanted: AbortSignal): Promise<string | undefined>;
  /** The player has let go of that address. */
  release?(address: string): void;
}

export function messageSource({ media: { stream } }: AppState, message: Message): Source {
  return {
    open: () => stream.mediaPlayable(message),
    release: (address) => void stream.releasePlayable(address),
  };
}

/** A plain video in Velmura's own folder. */
export function fileSource({ program }: AppState, path: string): Source {
  return { open: () => program.platform.files.addressOf(path, "video/mp4") };
}

export function memorySource(
  read: (unwanted: AbortSignal) => Promise<Uint8Array | undefined>,
  type: string,
): Source {
  return {
    async open(unwanted) {
      const bytes = await read(unwanted);
      return bytes && URL.createObjectURL(new Blob([bytes as BlobPart], { type }));
    },
    release: (address) => URL.revokeObjectURL(address),
  };
}
