import { Serial } from "#core/serial.ts";

/** Decoded frames that somebody draws. Let go of them once, also when they never came. */
export interface HeldFrames {
  readonly frames: Promise<readonly ImageBitmap[]>;
  release(): void;
}

interface Entry {
  readonly frames: Promise<ImageBitmap[]>;
  holders: number;
  bytes: number;
  /** Nobody else gets it, and it goes with its last holder. */
  dropped: boolean;
}

interface Limits {
  readonly count: number;
  readonly bytes: number;
}

/**
 * Decodes each animation once for all who draw it, and keeps some that nobody draws any more. Those that were asked for last
 * stay longest. What is held is never closed, and a failure isn't kept. A decoder takes much more room than what it gives, so one
 * works at a time, and none for whom nobody waits any more.
 */
export class SharedFrames {
  /** The one that was asked for last stands last. */
  readonly #entries = new Map<string, Entry>();
  readonly #decoding = new Serial();

  constructor(private readonly most: Limits) {}

  hold(key: string, decode: () => Promise<ImageBitmap[]>): HeldFrames {
    const entry = this.#entries.get(key) ?? this.#decode(key, decode);
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    entry.holders++;
    this.#evict();
    let released = false;
    return {
      frames: entry.frames,
      release: () => {
        if (released) return;
        released = true;
        entry.holders--;
        if (entry.dropped && entry.holders === 0) close(entry);
        this.#evict();
      },
    };
  }

  /** Forgets all whose key begins like this. What is still drawn goes with its last holder. */
  drop(beginning = ""): void {
    for (const [key, entry] of this.#entries) if (key.startsWith(beginning)) this.#remove(key, entry);
  }

  #decode(key: string, decode: () => Promise<ImageBitmap[]>): Entry {
    const frames = this.#decoding.run(() => {
      if (entry.holders === 0) throw new Error("nobody waits for it");
      return decode();
    });
    const entry: Entry = { frames, holders: 0, bytes: 0, dropped: false };
    entry.frames.then(
      (frames) => {
        entry.bytes = frames.reduce((sum, { height, width }) => sum + 4 * width * height, 0);
        this.#evict();
      },
      () => this.#entries.get(key) === entry && this.#entries.delete(key),
    );
    return entry;
  }

  #evict(): void {
    let bytes = [...this.#entries.values()].reduce((sum, entry) => sum + entry.bytes, 0);
    for (const [key, entry] of this.#entries) {
      if (this.#entries.size <= this.most.count && bytes <= this.most.bytes) return;
      if (entry.holders > 0) continue;
      bytes -= entry.bytes;
      this.#remove(key, entry);
    }
  }

  #remove(key: string, entry: Entry): void {
    this.#entries.delete(key);
    entry.dropped = true;
    if (entry.holders === 0) close(entry);
  }
}

function close({ frames }: Entry): void {
  frames.then(
    (all) => {
      for (const frame of all) frame.close();
    },
    () => {},
  );
}
