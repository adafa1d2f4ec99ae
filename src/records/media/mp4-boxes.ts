export interface Mp4Box {
  readonly type: string;
  /** With its size and its type, which stand first. */
  readonly whole: DataView;
  readonly content: DataView;
}

/** The boxes of an MP4, or of one of its boxes. It ends before the first whose size can't be true. */
export function* boxesIn(parent: DataView): Generator<Mp4Box> {
  for (let at = 0; at + 8 <= parent.byteLength; ) {
    const left = parent.byteLength - at;
    const stated = parent.getUint32(at);
    // 1 says that a size of 64 bits follows the type, and 0 that the box runs to the end.
    const header = stated === 1 ? 16 : 8;
    if (header > left) return;
    const size = stated === 1 ? Number(parent.getBigUint64(at + 8)) : stated || left;
    if (size < header || size > left) return;
    const start = parent.byteOffset + at;
    yield {
      type: String.fromCharCode(...new Uint8Array(parent.buffer, start + 4, 4)),
      whole: new DataView(parent.buffer, start, size),
      content: new DataView(parent.buffer, start + header, size - header),
    };
    at += size;
  }
}
