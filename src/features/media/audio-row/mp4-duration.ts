import { orNone } from "#core/or-none.ts";
import { boxesIn } from "#records/media/mp4-boxes.ts";

/** The length of an MP4 in seconds, from its headers alone. Nothing when they don't tell it. */
export function mp4Duration(bytes: Uint8Array): number | undefined {
  const file = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const lengthIn = (...path: string[]) => {
    const header = path.reduce<DataView | undefined>((box, type) => box && child(box, type), file);
    return header && orNone(() => fromHeader(header));
  };
  return lengthIn("moov", "mvhd") ?? lengthIn("moov", "trak", "mdia", "mdhd");
}

/** What is in the first box of this type. */
function child(parent: DataView, type: string): DataView | undefined {
  for (const box of boxesIn(parent)) if (box.type === type) return box.content;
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
