import { orNone } from "#core/or-none.ts";

/** The length of an MP4 in seconds, from its headers alone. Nothing when they don't tell it. */
export function mp4Duration(bytes: Uint8Array): number | undefined {
  const file = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const lengthIn = (...path: string[]) => {
    const header = path.reduce<DataView | undefined>((box, type) => box && child(box, type), file);
    return header && orNone(() => fromHeader(header));
  };
  return lengthIn("moov", "mvhd") ?? lengthIn("moov", "trak", "mdia", "mdhd");
}

/** What is in the first box of this type. The others are skipped by their sizes. */
function child(parent: DataView, type: string): DataView | undefined {
  for (let at = 0; at + 8 <= parent.byteLength; ) {
    const left = parent.byteLength - at;
    const stated = parent.getUint32(at);
    // 1 says that a size of 64 bits follows the type, and 0 that the box runs to the end.
    const header = stated === 1 ? 16 : 8;
    if (header > left) return undefined;
    const size = stated === 1 ? Number(parent.getBigInt64(at + 8)) : stated || left;
    if (size < header || size > left) return undefined;
    const start = parent.byteOffset + at;
    if (String.fromCharCode(...new Uint8Array(parent.buffer, start + 4, 4)) === type)
      return new DataView(parent.buffer, start + header, size - header);
    at += size;
  }
  return undefined;
}

/** Version 1 has times of 64 bits. A duration of all ones means that it isn't known. */
function fromHeader(header: DataView): number | undefined {
  const isLong = header.getUint8(0) === 1;
  const scale = header.getUint32(isLong ? 20 : 12);
  const duration = isLong ? Number(header.getBigInt64(24)) : header.getUint32(16);
  const isKnown = scale > 0 && duration > 0 && (isLong || duration !== 0xffffffff);
  return isKnown ? duration / scale : undefined;
}
