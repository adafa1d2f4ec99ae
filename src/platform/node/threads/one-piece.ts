/*
 * Seals and opens files as a single AES-256-GCM message, in steps of 1 MiB. The sealed file holds
 * the nonce, then the content at its own length, then the tag, so 100 bytes become 128. Both
 * directions walk through their file with `piecesOf`.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { Reader, Writer } from "#crypto/media/media-v2.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";

const nonceSize = 12;
const tagSize = 16;
const step = 1 << 20;

/** Files that are sealed in one piece, as `crypto/media/media.ts` does it in memory. No file is ever in memory here. */
export async function sealPiece(
  plain: Reader,
  sealed: Writer,
  key: string,
  signal?: AbortSignal,
): Promise<void> {
  const nonce = randomBytes(nonceSize);
  const cipher = createCipheriv("aes-256-gcm", fromBase64(key), nonce);
  await sealed.write(0, nonce);
  let at = nonceSize;
  for await (const piece of piecesOf(plain, signal)) {
    await sealed.write(at, cipher.update(piece));
    at += piece.length;
  }
  // The tag exists only after this call, which gives no further bytes in this mode.
  cipher.final();
  await sealed.write(at, cipher.getAuthTag());
}

/** Fails after the last piece when anything was changed, or sealed under another key. */
export async function* openedPiece(
  sealed: Reader,
  key: string,
  signal?: AbortSignal,
): AsyncGenerator<Uint8Array> {
  const end = sealed.size - tagSize;
  // An empty content is allowed: 28 bytes give an `end` of 12, and no piece follows.
  if (end < nonceSize) throw new Error("blob too short");
  // Copied, since the next read may overwrite the buffer.
  const nonce = (await sealed.read(0, nonceSize)).slice();
  const cipher = createDecipheriv("aes-256-gcm", fromBase64(key), nonce, { authTagLength: tagSize });
  cipher.setAuthTag((await sealed.read(end, tagSize)).slice());
  for await (const piece of piecesOf(sealed, signal, nonceSize, end)) yield cipher.update(piece);
  cipher.final();
}

export async function* piecesOf(
  file: Reader,
  signal?: AbortSignal,
  from = 0,
  end = file.size,
): AsyncGenerator<Uint8Array> {
  // The last piece is what remains: 2,500,000 bytes come as 1,048,576 twice and then 402,848.
  for (let at = from; at < end; at += step) {
    signal?.throwIfAborted();
    const piece = await file.read(at, Math.min(step, end - at));
    if (piece.length === 0) throw new Error("the file ended early");
    yield piece;
  }
}
