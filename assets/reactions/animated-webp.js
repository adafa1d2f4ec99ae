// A picture in WebP is a list of chunks, and an animation puts those of each frame into one more.

/**
 * The frames follow each other without end, each in place of the one before.
 * @param {number} width
 * @param {number} height
 * @param {readonly Uint8Array[]} frames each a picture of its own, in that size
 * @param {number} duration of a frame, in milliseconds
 */
export function animatedWebp(width, height, frames, duration = 100) {
  const place = Buffer.concat([Buffer.alloc(6), sizeOf(width, height), Buffer.alloc(4)]);
  place.writeUIntLE(duration, 12, 3);
  // The old frame isn't mixed with the new one.
  place[15] = 2;
  return riff(
    extended(0x12, width, height),
    riffChunk("ANIM", Buffer.alloc(6)),
    ...frames.map((frame) => riffChunk("ANMF", Buffer.concat([place, ...pictureChunks(frame)]))),
  );
}

/** @param {readonly Uint8Array[]} chunks */
export function riff(...chunks) {
  return new Uint8Array(riffChunk("RIFF", Buffer.concat([Buffer.from("WEBP"), ...chunks])));
}

/** @param {string} name of four letters @param {Uint8Array} data */
export function riffChunk(name, data) {
  const head = Buffer.from(`${name}    `);
  head.writeUInt32LE(data.length, 4);
  return Buffer.concat([head, data, Buffer.alloc(data.length % 2)]);
}

/**
 * One picture with the colours of the first and the shape of the second. An encoder blackens what can't be seen, and that darkens
 * the edge beside it.
 * @param {number} width
 * @param {number} height
 * @param {Uint8Array} opaque
 * @param {Uint8Array} shaped
 */
export function cutOut(width, height, opaque, shaped) {
  const shape = pictureChunks(shaped).filter((chunk) => chunk.toString("latin1", 0, 4) === "ALPH");
  return riff(extended(0x10, width, height), ...shape, ...pictureChunks(opaque));
}

/** @param {number} flags @param {number} width @param {number} height */
function extended(flags, width, height) {
  return riffChunk("VP8X", Buffer.concat([Buffer.from([flags, 0, 0, 0]), sizeOf(width, height)]));
}

/** @param {number} width @param {number} height */
function sizeOf(width, height) {
  const size = Buffer.alloc(6);
  size.writeUIntLE(width - 1, 0, 3);
  size.writeUIntLE(height - 1, 3, 3);
  return size;
}

/** Those that hold its pixels, and not what is said about the whole file. @param {Uint8Array} picture */
function pictureChunks(picture) {
  const bytes = Buffer.from(picture);
  const chunks = [];
  for (let at = 12, end = at; at < bytes.length; at = end) {
    const length = bytes.readUInt32LE(at + 4);
    end = at + 8 + length + (length % 2);
    if (["ALPH", "VP8 ", "VP8L"].includes(bytes.toString("latin1", at, at + 4)))
      chunks.push(bytes.subarray(at, end));
  }
  return chunks;
}
