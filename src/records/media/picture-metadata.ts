import { orNone } from "#core/or-none.ts";
import { crc32, uint32 } from "#crypto/primitives/crc32.ts";
import { fromHex, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { type PictureHeader, readPictureHeader } from "./picture-header.ts";

/** Each gives what stays of the file, and throws where that isn't built as it should be. Cameras write no others. */
const formats: Partial<Record<PictureHeader["type"], (file: Uint8Array) => Uint8Array[]>> = {
  "image/jpeg": partsOfJpeg,
  "image/png": partsOfPng,
  "image/webp": partsOfWebp,
};

/**
 * The picture as it is to the pixel, without what tells where, when and by what it was taken. Nothing for one that can't be followed to its
 * end, which is to be encoded anew.
 */
export function withoutMetadata<File extends Uint8Array>(picture: File): File | undefined {
  const header = readPictureHeader(picture);
  if (!header) return undefined;
  const partsOf = formats[header.type];
  return partsOf ? orNone(() => concatBytes(...partsOf(picture)) as Uint8Array as File) : picture;
}

const jpeg = { end: 0xd9, scan: 0xda, app: 0xe0, comment: 0xfe, padding: 0xff };

/** What follows the end goes too: phones put a short film there, with its sound. */
function partsOfJpeg(file: Uint8Array): Uint8Array[] {
  const parts = [file.subarray(0, 2)];
  let hasExif = false;
  let hasPixels = false;
  for (let at = 2; ; ) {
    if (hasPixels && at === file.length) return [...parts, Uint8Array.of(0xff, jpeg.end)];
    const marker = byteAt(file, at + 1);
    const isSegment = marker >= 0xc0 && (marker < 0xd0 || marker > 0xd8);
    if (byteAt(file, at) !== 0xff || !isSegment) throw new Error("there is no segment");
    if (hasPixels && marker === jpeg.end) return [...parts, file.subarray(at, at + 2)];
    if (marker === jpeg.padding) {
      at++;
      continue;
    }
    const header = at + 2 + numberAt(file, at + 2, 2);
    if (header > file.length) throw cutOff();
    const end = marker === jpeg.scan ? endOfScan(file, header) : header;
    hasPixels ||= marker === jpeg.scan;
    const segment = file.subarray(at, end);
    const isExif = marker === jpeg.app + 1 && beginsWith(segment, 4, "Exif\0\0");
    // Only the first counts.
    const turn = isExif && !hasExif ? orientationIn(segment.subarray(10)) : undefined;
    hasExif ||= isExif;
    if (turn) parts.push(Uint8Array.of(0xff, marker, 0, 34), utf8("Exif\0\0"), turn);
    else if (staysInJpeg(marker, segment)) parts.push(segment);
    at = end;
  }
}

/** The colours depend on the profile and on Adobe's segment. */
function staysInJpeg(marker: number, segment: Uint8Array): boolean {
  if (marker === jpeg.app + 2) return beginsWith(segment, 4, "ICC_PROFILE\0");
  return (
    marker <= jpeg.app || marker === jpeg.app + 14 || (marker > jpeg.app + 15 && marker !== jpeg.comment)
  );
}

/**
 * Within a scan, a marker is one that neither stands for a byte of data nor begins the next piece of it. A photo that was cut off
 * there is still shown, as far as it goes.
 */
function endOfScan(file: Uint8Array, from: number): number {
  for (let at = file.indexOf(0xff, from); at >= 0; at = file.indexOf(0xff, at + 1)) {
    const next = file[at + 1] ?? 0;
    if (next !== 0 && next !== 0xff && (next < 0xd0 || next > 0xd7)) return at;
  }
  return file.length;
}

/** The chunks that have to do with how a picture looks. One that begins with a capital letter can't be left out. */
const pngChunks =
  /^([A-Z]...|cHRM|gAMA|iCCP|sBIT|sRGB|cICP|mDCV|cLLI|bKGD|hIST|tRNS|pHYs|sPLT|acTL|fcTL|fdAT)$/;

function partsOfPng(file: Uint8Array): Uint8Array[] {
  const parts = [file.subarray(0, 8)];
  for (let at = 8; ; ) {
    const type = textAt(file, at + 4, 4);
    const end = at + 12 + numberAt(file, at, 4);
    if (end > file.length) throw cutOff();
    const turn = type === "eXIf" && orientationIn(file.subarray(at + 8, end - 4));
    if (turn) {
      const chunk = concatBytes(utf8(type), turn);
      parts.push(uint32(turn.length), chunk, crc32(chunk));
    } else if (pngChunks.test(type)) parts.push(file.subarray(at, end));
    if (type === "IEND") return parts;
    at = end;
  }
}

/** Browsers don't turn these, whatever their metadata says. */
function partsOfWebp(file: Uint8Array): Uint8Array[] {
  const size = (at: number) => new DataView(file.buffer, file.byteOffset).getUint32(at, true);
  const parts: Uint8Array[] = [];
  const whole = 8 + size(4);
  for (let at = 12; at < whole; ) {
    const type = textAt(file, at, 4);
    const end = at + 8 + size(at + 4);
    const next = end + (end % 2);
    if (next > file.length) throw cutOff();
    const chunk = file.slice(at, next);
    // This chunk says whether metadata follows.
    if (type === "VP8X") chunk[8] = byteAt(chunk, 8) & ~0b1100;
    if (/^(VP8[ LX]|ALPH|ANIM|ANMF|ICCP)$/.test(type)) parts.push(chunk);
    at = next;
  }
  if (parts.length === 0) throw cutOff();
  const length = parts.reduce((sum, part) => sum + part.length, 4);
  return [utf8("RIFF"), uint32(length).reverse(), utf8("WEBP"), ...parts];
}

/** How the picture is to be turned, as metadata that says nothing else. Nothing when it stands upright. */
function orientationIn(metadata: Uint8Array): Uint8Array | undefined {
  const orientation = orNone(() => {
    const file = new DataView(metadata.buffer, metadata.byteOffset, metadata.length);
    const isLittle = file.getUint16(0) === 0x4949;
    const list = file.getUint32(4, isLittle);
    const entries = Array.from(
      { length: file.getUint16(list, isLittle) },
      (_, index) => list + 2 + 12 * index,
    );
    const found = entries.find((at) => file.getUint16(at, isLittle) === 0x0112);
    return found && file.getUint16(found + 8, isLittle);
  });
  if (!orientation || orientation === 1 || orientation > 8) return undefined;
  return fromHex(`4d4d002a00000008 0001 0112000300000001 000${orientation}0000 00000000`.replaceAll(" ", ""));
}

function byteAt(file: Uint8Array, at: number): number {
  const byte = file[at];
  if (byte === undefined) throw cutOff();
  return byte;
}

function numberAt(file: Uint8Array, at: number, bytes: 2 | 4): number {
  const view = new DataView(file.buffer, file.byteOffset, file.length);
  return bytes === 2 ? view.getUint16(at) : view.getUint32(at);
}

function textAt(file: Uint8Array, at: number, length: number): string {
  return String.fromCharCode(...file.subarray(at, at + length));
}

function beginsWith(segment: Uint8Array, at: number, text: string): boolean {
  return textAt(segment, at, text.length) === text;
}

function cutOff(): Error {
  return new Error("it was cut off");
}
