import type { AppState } from "#core/hall.ts";
import { Rounds } from "#core/serial.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import { isOver } from "#platform/over.ts";
import type { LetterRow } from "#storage/history/letter-rows.ts";
import { type KeptLetter, readLetter, writeLetter } from "./letter.ts";
import { placeLetter } from "./letter-kinds.ts";
import { whenThereIsRoom } from "./when-there-is-room.ts";

/** So often it is tried to place a letter. */
const mostTries = 3;
const settledTogether = 32;

/**
 * Letters that are opened and don't lie where they belong yet. Their envelopes can't be opened a second time, so each
 * is kept together with the next state of its session. They go by the relay's ids of their envelopes.
 */
export class Letters {
  /** Placed, and still on the disk. They go in order, or a restart would apply an old edit after a newer one. */
  readonly #placed: string[] = [];
  readonly #settling = new Rounds(() => this.#settle());

  constructor(private readonly app: AppState) {}

  /** What is to be written with the session. */
  rowFor(relayId: string | undefined, letter: KeptLetter): LetterRow | undefined {
    return relayId === undefined ? undefined : { relayId, letter: writeLetter(letter) };
  }

  /** What an earlier run, or the one before the lock, couldn't place any more. */
  async left(): Promise<{ relayId: string; letter: KeptLetter; tries: number }[]> {
    return (await this.app.messageStore.loadLetters()).flatMap(({ relayId, letter }) => {
      const read = readLetter(letter);
      return read ? [{ relayId, ...read }] : [];
    });
  }

  async isLeft(relayId: string): Promise<boolean> {
    return !this.#placed.includes(relayId) && this.app.messageStore.hasLetter(relayId);
  }

  /** The ids of the envelopes whose letters were placed last. The relay may not have been told before the end. */
  placedLast(): Promise<readonly string[]> {
    return this.app.messageStore.loadPlacedLetters();
  }

  /** Places a letter that was kept. One that can't be placed is tried again when the history is opened the next time. */
  async place(relayId: string | undefined, letter: KeptLetter, tries = 0): Promise<void> {
    const { accountPin, conversations, ended, log, storeBoot } = this.app;
    await conversations.deletionsDone();
    // Behind the lock there are no chats, and a friend would be taken for a stranger.
    if (!storeBoot.isOpen || ended.aborted) return;
    // What comes while this device only fetches the keys of new words is shown once the account's PIN is typed.
    if (accountPin.isRefused) return;
    try {
      await whenThereIsRoom(this.app, () => placeLetter(this.app, letter));
      // Behind the lock there are no chats in memory either, so what was about one has found nothing to do.
      if (storeBoot.isOpen) this.#done(relayId);
    } catch (error) {
      if (ended.aborted || isOver(error)) return;
      logError(log, "letter_fail", error);
      if (tries + 1 === mostTries) {
        log("error", "letter_dropped", { from: shortId(letter.from) });
        this.#done(relayId);
      } else if (relayId !== undefined) {
        await this.app.messageStore.keepLetter({ relayId, letter: writeLetter(letter, tries + 1) });
      }
    }
  }

  #done(relayId: string | undefined): void {
    if (relayId !== undefined) this.#placed.push(relayId);
  }

  /** Takes what was placed off the disk. While more letters follow, many share one write. */
  settlePlaced({ moreFollow = false } = {}): void {
    if (this.#placed.length >= (moreFollow ? settledTogether : 1))
      this.app.aside("letter_fail", this.#settling.run());
  }

  async #settle(): Promise<void> {
    const { messageStore, storeBoot } = this.app;
    if (!storeBoot.isOpen || this.#placed.length === 0) return;
    const placed = [...this.#placed];
    await messageStore.settleLetters(placed);
    this.#placed.splice(0, placed.length);
  }
}
