import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import type { Message } from "#records/message.ts";

/** Seconds between retries. The last one is repeated. */
const delays = [5, 15, 30, 60, 120];
const mostRetries = 33;

/** Transfers that failed for now, and can be tried again. */
export interface Retriable {
  readonly hasWaiting: boolean;
  retryWaiting(): Promise<void>;
}

/** What uploads and downloads share: how far each one is, and the one timer that tries them again. */
export class Transfers extends Family {
  /** By the ids of messages. */
  readonly #progress = this.untilLock(new Map<string, number>());
  #timer: Timer | undefined;
  #retries = 0;

  get #retriable(): Retriable[] {
    const { chatPictures, downloads, uploads } = this.app.media;
    const { own, peers } = this.app.avatars;
    return [downloads, uploads, chatPictures, own, peers, this.app.faces.cards];
  }

  override joined(): void {
    this.resetRetries();
    this.scheduleTransferRetry({ now: true });
  }

  /** From 0 to 1 while an item in parts is on its way, in either direction. */
  progressOf({ id }: Message): number | undefined {
    return this.#progress.get(id);
  }

  /** Without a fraction the transfer is over. Views hear of whole percents only. */
  setProgress(message: Message, fraction: number | undefined): void {
    const before = this.progressOf(message);
    if (fraction === undefined) this.#progress.delete(message.id);
    else this.#progress.set(message.id, fraction);
    if (percentOf(before) !== percentOf(fraction)) this.app.changed(message);
  }

  /** Notes that something got through, so that the next failure is tried again soon. */
  resetRetries(): void {
    this.#retries = 0;
  }

  /** `now` is for news that the way is open again: it replaces a longer wait. */
  scheduleTransferRetry({ now = false } = {}): void {
    // An upload is tried until the outbox gives it up and the user is told, which takes longer.
    const isEnough = this.#retries >= mostRetries && !this.app.media.uploads.hasWaiting;
    if (!now && (this.#timer || isEnough)) return;
    this.#timer?.stop();
    const seconds = now ? 1 : (delays[this.#retries++] ?? Math.max(...delays));
    this.#timer = this.app.clock.after(seconds * 1000, () => {
      this.#timer = undefined;
      this.app.aside("transfer_retry_fail", this.#retryTransfers());
    });
  }

  async #retryTransfers(): Promise<void> {
    const waiting = () => this.#retriable.filter(({ hasWaiting }) => hasWaiting);
    if (waiting().length === 0) return this.resetRetries();
    try {
      await Promise.all(waiting().map((transfers) => transfers.retryWaiting()));
    } finally {
      if (waiting().length > 0) this.scheduleTransferRetry();
    }
  }
}

function percentOf(fraction: number | undefined): number | undefined {
  return fraction && Math.floor(fraction * 100);
}
