import { orNone } from "#core/or-none.ts";

export interface PictureHeader {
  readonly type: "image/png" | "image/jpeg" | "image/gif" | "image/webp" | "image/bmp";
  readonly width: number;
  readonly height: number;
}

type Size = readonly [width: number, height: number];

/** Each is given the whole file. Reading beyond its end throws. */
const formats: readonly [PictureHeader["type"], start: RegExp, (file: DataView) => Size | undefined][] = [
  ["image/png", /^\x89PNG.{8}IHDR/s, (file) => [file.getUint32(16), file.getUint32(20)]],
  ["image/jpeg", /^\xff\xd8\xff/, jpegSize],
  ["image/gif", /^GIF8[79]a/, gifSize],
  ["image/webp", /^RIFF.{4}WEBPVP8[ LX]/s, webpSize],
  ["image/bmp", /^BM/, bmpSize],
];

/**
 * What a decoder would make room for, read without decoding. Nothing for any other format, and for a file that decoders
 * could read in another way than this.
 */
export function readPictureHeader(bytes: Uint8Array): PictureHeader | undefined {
  const first = String.fromCharCode(...bytes.subarray(0, 16));
  const format = formats.find(([, start]) => start.test(first));
  if (!format) return undefined;
  const [type, , sizeOf] = format;
  const file = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const [width, height] = orNone(() => sizeOf(file)) ?? [0, 0];
  return width > 0 && height > 0 ? { type, width, height } : undefined;
}

/** The size is in the frame's header, which follows any number of other segments. */
function jpegSize(file: DataView): Size | undefined {
  for (let at = 2; file.getUint8(at) === 0xff; ) {
    const marker = file.getUint8(at + 1);
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return [file.getUint16(at + 7), file.getUint16(at + 5)];
    // Markers below 0xc0 and from 0xd0 to 0xda have no length, or end the header. A decoder would go on right behind them, and might find
    // another frame.
    if (marker < 0xc0 || (marker >= 0xd0 && marker <= 0xda)) return undefined;
    // Any marker may be padded with further bytes of 0xff.
    at += marker === 0xff ? 1 : 2 + file.getUint16(at + 2);
  }
  return undefined;
}

/** A frame may be larger than the screen that the file names, and decoders make room for it. */
function gifSize(file: DataView): Size | undefined {
  const frame = 0x2c;
  const extension = 0x21;
  const end = 0x3b;
  const word = (at: number) => file.getUint16(at, true);
  const paletteBytes = (flags: number) => (flags & 0x80 ? 6 << (flags & 7) : 0);
  let width = word(6);
  let height = word(8);
  let at = 13 + paletteBytes(file.getUint8(10));
  while (at < file.byteLength && file.getUint8(at) !== end) {
    if (file.getUint8(at) === frame) {
      width = Math.max(width, word(at + 1) + word(at + 5));
      height = Math.max(height, word(at + 3) + word(at + 7));
      at += 11 + paletteBytes(file.getUint8(at + 9));
    } else if (file.getUint8(at) === extension) at += 2;
    else return undefined;
    // Blocks of data follow, each behind its length, up to an empty one.
    while (at < file.byteLength && file.getUint8(at) > 0) at += 1 + file.getUint8(at);
    at++;
  }
  return [width, height];
}

/** The first chunk is a lossy picture, a lossless one, or the canvas within which all that follows has to lie. */
function webpSize(file: DataView): Size {
  const chunk = String.fromCharCode(file.getUint8(15));
  if (chunk === " ") return [file.getUint16(26, true) & 0x3fff, file.getUint16(28, true) & 0x3fff];
  if (chunk === "X") return [(file.getUint32(23, true) >>> 8) + 1, (file.getUint32(26, true) >>> 8) + 1];
  const bits = file.getUint32(21, true);
  return [(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1];
}

/** Not the oldest header, whose fields are shorter, nor a file that only wraps a JPEG or a PNG of any size. */
function bmpSize(file: DataView): Size | undefined {
  if (file.getUint32(14, true) < 40 || file.getUint32(30, true) > 3) return undefined;
  // A negative height says that the rows run downwards.
  return [file.getInt32(18, true), Math.abs(file.getInt32(22, true))];
}
