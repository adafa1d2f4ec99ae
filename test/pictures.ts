import { crc32, deflateSync } from "node:zlib";
import { animatedWebp, riff, riffChunk } from "#assets/reactions/animated-webp.js";

/** A black PNG. One of a great many pixels still has few bytes. */
export function png(width: number, height: number): Uint8Array {
  const header = Buffer.from([...Array(8).fill(0), 1, 0, 0, 0, 0]);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  const rows = Buffer.alloc((1 + Math.ceil(width / 8)) * height);
  const chunks = [chunk("IHDR", header), chunk("IDAT", deflateSync(rows)), chunk("IEND", Buffer.alloc(0))];
  return new Uint8Array(Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), ...chunks]));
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
