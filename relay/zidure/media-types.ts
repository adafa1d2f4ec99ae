import { orNone } from "#core/or-none.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { Refusal } from "../server/requests/refusal.ts";

/** Of a face or a profile. */
export const mostInFace = 150_000;

/** A picture from outside, by what its bytes are. Base64 is how it comes inside JSON. */
export function pictureIn(
  given: string | Uint8Array,
  most = mostInFace,
): { type: string; bytes: Uint8Array } {
  const bytes = typeof given === "string" ? (orNone(() => unb64u(given)) ?? new Uint8Array()) : given;
  if (bytes.length > most) throw new Refusal(413, "too_big");
  const type = readPictureHeader(bytes)?.type;
  if (!type || type === "image/bmp") throw new Refusal(400, "bad_image");
  return { type, bytes };
}

type Box = { type: string; body: DataView };

/** Of a whole film. Recorders write some for each second, and 25 MB of empty ones would hold the relay up. */
const mostBoxes = 50_000;

/**
 * What an MP4 file holds and how long it plays; nothing for any other file. Only the boxes that say so are read.
 */
export function readMp4(bytes: Uint8Array): { ms: number; tracks: Set<string> } | undefined {
  return orNone(() => {
    const boxesIn = boxReader();
    const [first, ...rest] = boxesIn(new DataView(bytes.buffer, bytes.byteOffset, bytes.length));
    const movie = rest.find(({ type }) => type === "moov");
    if (first?.type !== "ftyp" || !movie) return undefined;
    const inMovie = boxesIn(movie.body);
    const fragments = rest.filter(({ type }) => type === "moof");
    const tracks = new Set<string>();
    let ms = 0;
    for (const track of inMovie.filter(({ type }) => type === "trak")) {
      const media = boxesIn(track.body).find(({ type }) => type === "mdia");
      const inMedia = media ? boxesIn(media.body) : [];
      const [header, handler] = ["mdhd", "hdlr"].map(
        (name) => inMedia.find(({ type }) => type === name)?.body,
      );
      if (!header || !handler) return undefined;
      tracks.add(textAt(handler, 8));
      ms = Math.max(ms, lengthOf(header));
    }
    // A file that is written in fragments may say its length only here.
    const extended = inMovie.find(({ type }) => type === "mvex");
    const whole = inMovie.find(({ type }) => type === "mvhd")?.body;
    if (!whole) return undefined;
    ms = Math.max(ms, lengthOf(whole));
    const total = extended && boxesIn(extended.body).find(({ type }) => type === "mehd")?.body;
    if (total) ms = Math.max(ms, (numberAt(total, 4, total.getUint8(0)) / scaleOf(whole)) * 1000);
    return ms > 0 || fragments.length === 0 ? { ms: Math.round(ms), tracks } : undefined;
  });
}

/** Reads the boxes of one film. Fails for one that says that it is longer than what it is in, and for too many. */
function boxReader(): (body: DataView) => Box[] {
  let left = mostBoxes;
  return (body) => {
    const boxes: Box[] = [];
    for (let at = 0; at + 8 <= body.byteLength; ) {
      const short = body.getUint32(at);
      const header = short === 1 ? 16 : 8;
      const size = short === 1 ? Number(body.getBigUint64(at + 8)) : short || body.byteLength - at;
      if (size < header || at + size > body.byteLength) throw new Error("a box without an end");
      if (left-- === 0) throw new Error("too many boxes");
      const type = textAt(body, at + 4);
      boxes.push({ type, body: new DataView(body.buffer, body.byteOffset + at + header, size - header) });
      at += size;
    }
    return boxes;
  };
}

/** Of a header with version, times, scale and duration. */
function lengthOf(header: DataView): number {
  const version = header.getUint8(0);
  return (numberAt(header, version === 1 ? 24 : 16, version) / scaleOf(header)) * 1000;
}

function scaleOf(header: DataView): number {
  return header.getUint32(header.getUint8(0) === 1 ? 20 : 12) || 1;
}

/** Reads a length. "Unknown" is written as the largest number, and so is too long for anything. */
function numberAt(body: DataView, at: number, version: number): number {
  return version === 1 ? Number(body.getBigUint64(at)) : body.getUint32(at);
}

function textAt(body: DataView, at: number): string {
  return String.fromCharCode(...Array.from({ length: 4 }, (_, index) => body.getUint8(at + index)));
}
