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
    isAsked: boolean,
  ) {
    this.outcome = this.#run(lane, isAsked);
  }

  /** Somebody is waiting to see it, so it doesn't queue behind the others. */
  hurry(): void {
    this.#hurry.abort();
  }

  /** Done once it writes nothing more. What has come stays on the disk. */
  async cancel(): Promise<void> {
    this.#cancel.abort();
    await this.outcome;
  }

  async #run(lane: Lane, isAsked: boolean): Promise<Outcome> {
    const { diskRoom, ended } = this.app;
    const size = bytesToCome(this.app, this.message);
    try {
      return await diskRoom.take(size - (await this.#bytesHere()), isAsked, (left) =>
        this.#fetch(lane, (fraction) => left(size * (1 - fraction))),
      );
    } catch (error) {
      if (this.#cancel.signal.aborted || ended.aborted) return "dropped";
      return isFullDisk(error) ? "noRoom" : "later";
    }
  }

  /** What an earlier try has left. */
  async #bytesHere(): Promise<number> {
    const { files } = this.app.program.platform;
    const { part, whole } = this.blob;
    return ((await files.stat(part)) ?? (await files.stat(whole)))?.size ?? 0;
  }

  /** Never fails. */
  async #fetch(lane: Lane, onProgress: (fraction: number) => void): Promise<Outcome> {
    const { clock, log } = this.app;
    const { signal } = this.#cancel;
    const v = isMediaV2(this.blob.key) ? 2 : undefined;
    for (let attempt = 0; ; attempt++) {
      try {
        if (attempt > 0) await clock.sleep(attempt * (v ? 2000 : 1000), signal);
        const bytes = await lane.run(() => this.#try(onProgress), signal, this.#hurry.signal);
        if (bytes === undefined) return "dropped";
        log("media", "download_ok", { bytes, try: attempt, v });
        return "here";
      } catch (error) {
        if (signal.aborted || this.app.ended.aborted) return "dropped";
        logError(log, "download_fail", error, { try: attempt, v });
        if (isFullDisk(error)) {
          await this.#leaveRoom();
          return "later";
        }
        if (attempt === tries - 1) return isPassing(error) ? "later" : "refused";
      }
    }
  }

  /** Another program has filled the disk. What has come of a film would now keep words from it. */
  async #leaveRoom(): Promise<void> {
    const { media, storage } = this.app;
    await Promise.all([storage.deleteSealed(this.blob.part), storage.deleteSealed(this.blob.whole)]);
    media.transfers.setProgress(this.message, undefined);
  }

  /** Gives the plain size; nothing when the message went meanwhile. */
  async #try(onCome: (fraction: number) => void): Promise<number | undefined> {
    const { app, blob, conversation, message } = this;
    const { media, messageStore, ownRelay, storage } = app;
    const { signal } = this.#cancel;
    signal.throwIfAborted();
    if (await media.files.isGoneFromHistory(conversation, message)) return undefined;
    const onProgress = (fraction: number) => {
      media.transfers.setProgress(message, fraction);
      onCome(fraction);
    };
    const relay = message.mine ? ownRelay : app.relay;
    const bytes = await fetchBlob(app, { ...blob, relay, signal, onProgress });
    if (await messageStore.keepDownload(conversation.contact.id, message.id, blob.whole)) return bytes;
    await storage.deleteSealed(blob.whole);
    return undefined;
  }
}
