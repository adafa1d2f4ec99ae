// A picture in WebP is a list of chunks, and an animation puts those of each frame into one more.

/**
 * The frames follow each other without end, each in place of the one before.
 * @param {number} width
 * @param {number} height
 * @param {readonly Uint8Array[]} frames each a picture of its own, in that size
 * @param {number} duration of a frame, in milliseconds
 */
export function animatedWebp(width, height, frames, duration = 100) {
  const size = Buffer.alloc(6);
  size.writeUIntLE(width - 1, 0, 3);
  size.writeUIntLE(height - 1, 3, 3);
  const place = Buffer.concat([Buffer.alloc(6), size, Buffer.alloc(4)]);
  place.writeUIntLE(duration, 12, 3);
  // The old frame isn't mixed with the new one.
  place[15] = 2;
  return riff(
    riffChunk("VP8X", Buffer.concat([Buffer.from([0x12, 0, 0, 0]), size])),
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
