export interface Mp4Box {
  readonly type: string;
  readonly content: DataView;
  /** Gives it another type, in the file itself. */
  rename(type: string): void;
}

/**
 * The boxes that lie side by side in an MP4, or in one of its boxes. Anybody can have written the sizes in there, so it ends
 * with one that doesn't add up.
 */
export function* boxesIn(parent: DataView): Generator<Mp4Box> {
  for (let at = 0; at + 8 <= parent.byteLength; ) {
    const left = parent.byteLength - at;
    const stated = parent.getUint32(at);
    // 1 says that a size of 64 bits follows the type, and 0 that the box runs to the end.
    const header = stated === 1 ? 16 : 8;
    if (header > left) return;
    const size = stated === 1 ? Number(parent.getBigInt64(at + 8)) : stated || left;
    if (size < header || size > left) return;
    const start = parent.byteOffset + at;
    const name = new Uint8Array(parent.buffer, start + 4, 4);
    yield {
      type: String.fromCharCode(...name),
      content: new DataView(parent.buffer, start + header, size - header),
      rename: (type) => name.set([...type].map((letter) => letter.charCodeAt(0))),
    };
    at += size;
  }
}
