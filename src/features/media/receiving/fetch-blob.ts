import type { AppState } from "#core/hall.ts";
import { decodeMediaKey, type MediaV2Key, mediaTagSize } from "#crypto/media/media-key.ts";
import type { RelayApi } from "#net/api/relay-api.ts";
import { RelayBusy } from "#net/api/relay-errors.ts";
import { PlatformError } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";

const mostAvatarBytes = 4 << 20;

export interface BlobOrder {
  readonly relay: RelayApi;
  readonly blobId: string;
  readonly key: string;
  /** Only what has been checked against its key ever lies here. */
  readonly whole: string;
  readonly part: string;
  readonly signal: AbortSignal;
  readonly onProgress: (fraction: number) => void;
}

/** One try to bring a blob from the relay onto the disk, which never passes through the page. Gives its plain size. */
export async function fetchBlob(app: AppState, order: BlobOrder): Promise<number> {
  const { files, jobs } = app.program.platform;
  const { key, part, relay, signal, whole } = order;
  const inParts = decodeMediaKey(key);
  if (inParts) await fetchInParts(app, order, inParts);
  else await relay.saveBlob(order.blobId, part, app.media.limits.mostInOne, signal);
  const size = await jobs.checkFile({ sealed: part, key, signal }).catch(async (error) => {
    if (isDamaged(error)) await files.remove(part);
    throw error;
  });
  signal.throwIfAborted();
  await files.rename(part, whole);
  app.storage.evict(whole);
  return size;
}

/** The picture of a person or a group, with the blob that it came in. Fails for whatever else somebody has sent as one. */
export async function fetchAvatar(
  { program, relay }: AppState,
  { blobId, key }: Pick<BlobOrder, "blobId" | "key">,
  signal?: AbortSignal,
): Promise<{ picture: Picture; ciphertext: Uint8Array }> {
  const { ciphertext } = await relay.downloadBlob(blobId, signal, mostAvatarBytes);
  const picture = admitPicture(await program.platform.seals.open(ciphertext, key), "avatar");
  if (!picture) throw new Error("no picture");
  return { picture, ciphertext };
}

/** A failure of the way, of the disk or of a busy relay, which says nothing about the blob. */
export function isPassing(error: unknown): boolean {
  return (
    error instanceof RelayBusy ||
    (error instanceof PlatformError && error.code !== "too-long" && !isDamaged(error))
  );
}

function isDamaged(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "damaged";
}

async function fetchInParts(app: AppState, order: BlobOrder, { n, size }: MediaV2Key): Promise<void> {
  const { files } = app.program.platform;
  const { blobId, onProgress, part, relay, signal, whole } = order;
  // An earlier try got this far, and ended before the history knew.
  if (await files.stat(whole)) await files.rename(whole, part);
  await relay.downloadBlobV2(blobId, part, onProgress, size + mediaTagSize * n, signal);
  const file = await files.open(part, "change");
  // The relay is about to be told that it may delete its copy.
  await file.flush().finally(() => file.close());
}
