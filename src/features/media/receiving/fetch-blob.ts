import type { AppState } from "#core/hall.ts";
import { openMedia } from "#crypto/media/media.ts";
import { decodeMediaKey, type MediaV2Key, mediaTagSize } from "#crypto/media/media-key.ts";
import { openMediaChunk, sealedPlace } from "#crypto/media/media-v2.ts";
import { sameBytes } from "#crypto/primitives/primitives.ts";
import { RelayBusy } from "#net/api/relay-errors.ts";
import { PlatformError } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";

const mostAvatarBytes = 4 << 20;

export interface BlobOrder {
  readonly blobId: string;
  readonly key: string;
  /** Only what has been checked against its key ever lies here. */
  readonly whole: string;
  readonly part: string;
  readonly signal: AbortSignal;
  readonly onProgress: (fraction: number) => void;
}

/** One try to bring a blob from the relay onto the disk. Gives its plain size. */
export function fetchBlob(app: AppState, order: BlobOrder): Promise<number> {
  const inParts = decodeMediaKey(order.key);
  return inParts ? fetchInParts(app, order, inParts) : fetchWhole(app, order);
}

/** The picture of a person or a group, with the blob that it came in. Fails for whatever else somebody has sent as one. */
export async function fetchAvatar(
  { relay }: AppState,
  { blobId, key }: Pick<BlobOrder, "blobId" | "key">,
  signal?: AbortSignal,
): Promise<{ picture: Picture; ciphertext: Uint8Array }> {
  const { ciphertext } = await relay.downloadBlob(blobId, signal, mostAvatarBytes);
  const picture = admitPicture(await openMedia(ciphertext, key), "avatar");
  if (!picture) throw new Error("no picture");
  return { picture, ciphertext };
}

/** A failure of the way, of the disk or of a busy relay, which says nothing about the blob. */
export function isPassing(error: unknown): boolean {
  return error instanceof RelayBusy || (error instanceof PlatformError && error.code !== "too-long");
}

async function fetchWhole({ relay, storage }: AppState, order: BlobOrder): Promise<number> {
  const { blobId, key, signal, whole } = order;
  const { ciphertext } = await relay.downloadBlob(blobId, signal);
  const { length } = await openMedia(ciphertext, key);
  signal.throwIfAborted();
  await storage.writeSealed(whole, ciphertext);
  return length;
}

async function fetchInParts(app: AppState, order: BlobOrder, key: MediaV2Key): Promise<number> {
  const { files, jobs } = app.program.platform;
  const { blobId, onProgress, part, signal, whole } = order;
  const { n, root, size } = key;
  // An earlier try got this far, and ended before the history knew.
  if (await files.stat(whole)) await files.rename(whole, part);
  await app.relay.downloadBlobV2(blobId, part, onProgress, size + mediaTagSize * n, signal);
  if (!sameBytes(await jobs.rootOfFile({ sealed: part, size, n, signal }), root)) {
    await files.remove(part);
    throw new Error("root mismatch");
  }
  const file = await files.open(part, "change");
  try {
    // The root covers sealed bytes, and so doesn't prove that the key opens them.
    await openMediaChunk(key, 0, await file.read(0, sealedPlace(0, size).length));
    // The relay is about to be told that it may delete its copy.
    await file.flush();
  } finally {
    await file.close();
  }
  await files.rename(part, whole);
  return size;
}
