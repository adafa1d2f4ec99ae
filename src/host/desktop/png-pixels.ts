import { inflateSync } from "node:zlib";

/** Far more than a picture in a notice has. */
const longestSide = 512;
const signature = "89504e470d0a1a0a";
/** How many bytes a pixel has, by the kind of colour. */
const channelsOf = new Map([
  [2, 3],
  [6, 4],
]);

export interface Pixels {
  readonly width: number;
  readonly height: number;
  /** 4 with transparency, or 3. */
  readonly channels: number;
  /** Row after row, without gaps. */
  readonly bytes: Buffer;
}

/** Reads the PNG that a browser writes of a canvas. Gives nothing for another kind. */
export function readPixels(png: Uint8Array): Pixels | undefined {
  const file = Buffer.from(png.buffer, png.byteOffset, png.byteLength);
  if (file.length < 33 || file.toString("hex", 0, 8) !== signature) return undefined;
  const width = file.readUInt32BE(16);
  const height = file.readUInt32BE(20);
  const [bits, colour, , , interlaced] = file.subarray(24, 29);
  const channels = channelsOf.get(colour ?? 0);
  if (!channels || bits !== 8 || interlaced || width > longestSide || height > longestSide) return undefined;
  const stride = width * channels;
  const length = (stride + 1) * height;
  const packed: Buffer[] = [];
  for (let at = 8; at + 12 <= file.length; at += 12 + file.readUInt32BE(at)) {
    const data = file.subarray(at + 8, at + 8 + file.readUInt32BE(at));
    if (file.toString("latin1", at + 4, at + 8) === "IDAT") packed.push(data);
  }
  try {
    const rows = inflateSync(Buffer.concat(packed), { maxOutputLength: length });
    if (rows.length !== length) return undefined;
    return { width, height, channels, bytes: unfiltered(rows, stride, channels) };
  } catch {
    return undefined;
  }
}

/** Each row begins with the way in which its bytes are told from their neighbours. */
function unfiltered(rows: Buffer, stride: number, channels: number): Buffer {
  const bytes = Buffer.alloc(rows.length - rows.length / (stride + 1));
  for (let from = 0, to = 0; from < rows.length; from += stride + 1) {
    const filter = rows[from];
    for (let x = 0; x < stride; x++, to++) {
      const left = x < channels ? 0 : (bytes[to - channels] ?? 0);
      const up = bytes[to - stride] ?? 0;
      const corner = x < channels ? 0 : (bytes[to - stride - channels] ?? 0);
      const guesses = [0, left, up, (left + up) >> 1, nearest(left, up, corner)];
      bytes[to] = (rows[from + 1 + x] ?? 0) + (guesses[filter ?? 0] ?? 0);
    }
  }
  return bytes;
}

function nearest(left: number, up: number, corner: number): number {
  const [toLeft, toUp, toCorner] = [left, up, corner].map((one) => Math.abs(left + up - corner - one)) as [
    number,
    number,
    number,
  ];
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}
