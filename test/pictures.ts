import { crc32, deflateSync } from "node:zlib";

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
