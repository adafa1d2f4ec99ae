import { crc32, deflateSync } from "node:zlib";
import { GIFEncoder } from "gifenc";
import { animatedWebp, riff, riffChunk } from "#assets/reactions/animated-webp.js";

/** A black PNG. One of a great many pixels still has few bytes. */
export function png(width: number, height: number): Uint8Array {
  return pngOf(width, height, [chunk("IDAT", plainRows(width, height, "black"))]);
}

/** A PNG that moves. Its frames are black or white, each for so many milliseconds. */
export function movingPng(
  width: number,
  height: number,
  frames: readonly (readonly ["black" | "white", ms: number])[],
): Uint8Array {
  let order = 0;
  const chunks = frames.flatMap(([shade, ms], at) => {
    const rows = plainRows(width, height, shade);
    const control = Buffer.concat([
      uint32s(order++, width, height, 0, 0, ms * 0x1_0000 + 1000),
      Buffer.alloc(2),
    ]);
    const pixels = at === 0 ? chunk("IDAT", rows) : chunk("fdAT", Buffer.concat([uint32s(order++), rows]));
    return [chunk("fcTL", control), pixels];
  });
  return pngOf(width, height, [chunk("acTL", uint32s(frames.length, 0)), ...chunks]);
}

function pngOf(width: number, height: number, chunks: readonly Buffer[]): Uint8Array {
  const start = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  const header = Buffer.concat([uint32s(width, height), Buffer.from([1, 0, 0, 0, 0])]);
  return new Uint8Array(
    Buffer.concat([start, chunk("IHDR", header), ...chunks, chunk("IEND", Buffer.alloc(0))]),
  );
}

function plainRows(width: number, height: number, shade: "black" | "white"): Buffer {
  const row = Buffer.alloc(1 + Math.ceil(width / 8), shade === "white" ? 0xff : 0);
  // How it was filtered: not at all.
  row[0] = 0;
  return deflateSync(Buffer.concat(Array(height).fill(row)));
}

function uint32s(...values: number[]): Buffer {
  const bytes = Buffer.alloc(4 * values.length);
  for (const [at, value] of values.entries()) bytes.writeUInt32BE(value, 4 * at);
  return bytes;
}

function chunk(name: string, data: Buffer): Buffer {
  const bytes = Buffer.concat([Buffer.alloc(4), Buffer.from(name), data, Buffer.alloc(4)]);
  bytes.writeUInt32BE(data.length, 0);
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), bytes.length - 4);
  return bytes;
}

/** Only the header of a JPEG, which passes the door for pictures and no decoder. */
export function jpegHeader(width: number, height: number, length = 100): Uint8Array {
  const bytes = Buffer.alloc(length);
  bytes.set([0xff, 0xd8, 0xff, 0xc0, 0, 17, 8]);
  bytes.writeUInt16BE(height, 7);
  bytes.writeUInt16BE(width, 9);
  return new Uint8Array(bytes);
}

/** A black BMP. */
export function bmp(width: number, height: number): Uint8Array {
  const bytes = Buffer.alloc(54 + 4 * width * Math.abs(height));
  bytes.write("BM");
  const fields = { 2: bytes.length, 10: 54, 14: 40, 18: width, 22: height, 26: 0x20_0001 };
  for (const [at, value] of Object.entries(fields)) bytes.writeInt32LE(value, Number(at));
  return new Uint8Array(bytes);
}

type Colour = readonly [red: number, green: number, blue: number, alpha?: number];

/** A GIF whose frames are each of one colour, for so many milliseconds. */
export function gif(
  width: number,
  height: number,
  frames: readonly (readonly [colour: readonly [red: number, green: number, blue: number], ms: number])[],
): Uint8Array {
  const encoder = GIFEncoder();
  for (const [colour, delay] of frames)
    encoder.writeFrame(new Uint8Array(width * height), width, height, { palette: [[...colour]], delay });
  encoder.finish();
  return encoder.bytes();
}

/** A WebP whose frames are each of one colour. Of several, it is an animation. */
export function webp(width: number, height: number, colours: readonly Colour[]): Uint8Array {
  const frames = colours.map((colour) => riff(riffChunk("VP8L", onePlainColour(width, height, colour))));
  const [only] = frames;
  return frames.length === 1 && only ? only : animatedWebp(width, height, frames);
}

/** Where each channel has one value only, its codes are empty, and no pixel takes any room. */
function onePlainColour(width: number, height: number, [red, green, blue, alpha = 255]: Colour): Buffer {
  const bits: number[] = [];
  const write = (value: number, count: number) => {
    for (let bit = 0; bit < count; bit++) bits.push((value >> bit) & 1);
  };
  write(0x2f, 8);
  write(width - 1, 14);
  write(height - 1, 14);
  // Has alpha, version, no transforms, no colour cache, one set of codes.
  write(1, 1);
  write(0, 6);
  for (const value of [green, red, blue, alpha, 0]) {
    write(0b101, 3);
    write(value, 8);
  }
  const bytes = Buffer.alloc(Math.ceil(bits.length / 8) + 1);
  bits.forEach((bit, at) => {
    bytes[at >> 3] = (bytes[at >> 3] ?? 0) | (bit << (at & 7));
  });
  return bytes;
}
