import type { AppState } from "#core/hall.ts";
import type { Lane } from "#core/lane.ts";
import { decodeMediaKey, isMediaV2 } from "#crypto/media/media-key.ts";
import { logError } from "#platform/log-error.ts";
import { isFullDisk } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { type BlobOrder, fetchBlob, isPassing } from "./fetch-blob.ts";

const tries = 3;

/** What a download may bring onto the disk. A sender can claim any size, and wherever no relay takes it, nothing will come. */
export function bytesToCome({ media }: AppState, { mediaKey, mediaSize = 0 }: Message): number {
  return Math.min(decodeMediaKey(mediaKey ?? "")?.size ?? mediaSize, media.limits.largeMediaMaxBytes);
}

/**
 * "later": the way is closed for now. "noRoom": it waits for room on the disk. "refused": the blob isn't there, or doesn't open.
 * "dropped": nobody wants it.
 */
export type Outcome = "here" | "later" | "noRoom" | "refused" | "dropped";

/** The download of one message, from its place in the queue to the row that names its file. */
export class Download {
  /** Never fails. */
  readonly outcome: Promise<Outcome>;
  readonly #cancel = new AbortController();
  readonly #hurry = new AbortController();

  constructor(
    private readonly app: AppState,
    private readonly conversation: Conversation,
    private readonly message: Message,
    private readonly blob: Pick<BlobOrder, "blobId" | "key" | "part" | "whole">,
    lane: Lane,
  ) {
    this.outcome = this.#run(lane);
  }

  /** Puts the download ahead of the others, since somebody is waiting to see what it brings. */
  hurry(): void {
    this.#hurry.abort();
  }

  /** Done once it writes nothing more. What has come stays on the disk. */
  async cancel(): Promise<void> {
    this.#cancel.abort();
    await this.outcome;
  }

  async #run(lane: Lane): Promise<Outcome> {
    const { clock, log } = this.app;
    const { signal } = this.#cancel;
    const v = isMediaV2(this.blob.key) ? 2 : undefined;
    for (let attempt = 0; ; attempt++) {
      try {
        if (attempt > 0) await clock.sleep(attempt * (v ? 2000 : 1000), signal);
        const bytes = await lane.run(() => this.#try(), signal, this.#hurry.signal);
        if (typeof bytes === "string") return bytes;
        log("media", "download_ok", { bytes, try: attempt, v });
        return "here";
      } catch (error) {
        if (signal.aborted || this.app.ended.aborted) return "dropped";
        logError(log, "download_fail", error, { try: attempt, v });
        // Another program has filled the disk. The next try finds no room.
        if (isFullDisk(error)) await this.#leaveRoom();
        if (attempt === tries - 1) return isPassing(error) ? "later" : "refused";
      }
    }
  }

  /** Gives the plain size. */
  async #try(): Promise<number | "dropped" | "noRoom"> {
    const { app, blob, conversation, message } = this;
    const { diskRoom, media, messageStore, ownRelay, storage } = app;
    const { signal } = this.#cancel;
    signal.throwIfAborted();
    if (await media.files.isGoneFromHistory(conversation, message)) return "dropped";
    const relay = message.mine ? ownRelay : app.relay;
    const size = bytesToCome(app, message);
    const isAsked = this.#hurry.signal.aborted;
    const bytes = await diskRoom.take(size - (await this.#bytesHere()), isAsked, (left) => {
      const onProgress = (fraction: number) => {
        media.transfers.setProgress(message, fraction);
        left(size * (1 - fraction));
      };
      return fetchBlob(app, { ...blob, relay, signal, onProgress });
    });
    if (bytes === "noRoom") {
      await this.#leaveRoom();
      return bytes;
    }
    if (await messageStore.keepDownload(conversation.contact.id, message.id, blob.whole)) return bytes;
    await storage.deleteSealed(blob.whole);
    return "dropped";
  }

  /** What an earlier try has left. */
  async #bytesHere(): Promise<number> {
    const { files } = this.app.program.platform;
    const { part, whole } = this.blob;
    return ((await files.stat(part)) ?? (await files.stat(whole)))?.size ?? 0;
  }

  /** What has come of a film would keep words from the disk, and nobody sees it. A whole one stays: the relay may no longer have it. */
  async #leaveRoom(): Promise<void> {
    const { media, storage } = this.app;
    await storage.deleteSealed(this.blob.part);
    media.transfers.setProgress(this.message, undefined);
  }
}
