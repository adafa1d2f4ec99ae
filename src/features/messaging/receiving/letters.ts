import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import { type KeptLetter, letterRows, readLetter, writeLetter } from "./letter.ts";
import { placeLetter } from "./letter-kinds.ts";

/** So often it is tried to place a letter. */
const mostTries = 3;

const placedRows = "had:";
const mostPlaced = 500;

/**
 * Letters that are opened and don't lie where they belong yet. Their envelopes can't be opened a second time, so each
 * is kept together with the next state of its session. They go by the relay's ids of their envelopes.
 */
export class Letters {
  #placed: string[] = [];

  constructor(private readonly app: AppState) {}

  /** What is to be written with the session. */
  rowsFor(relayId: string | undefined, letter: KeptLetter): ReadonlyMap<string, string> {
    return new Map(relayId === undefined ? [] : [[letterRows + relayId, writeLetter(letter)]]);
  }

  /** What an earlier run, or the one before the lock, couldn't place any more. */
  async left(): Promise<{ relayId: string; letter: KeptLetter; tries: number }[]> {
    const rows = await this.app.messageStore.loadSessionsByPrefix(letterRows);
    return [...rows].flatMap(([name, row]) => {
      const read = readLetter(row);
      return read ? [{ relayId: name.slice(letterRows.length), ...read }] : [];
    });
  }

  async isLeft(relayId: string): Promise<boolean> {
    return (await this.app.messageStore.loadSession(letterRows + relayId)) !== undefined;
  }

  /** Of which envelopes the letters were placed last. The relay may not have been told before the end. */
  async placedLast(): Promise<readonly string[]> {
    const rows = await this.app.messageStore.loadSessionsByPrefix(placedRows);
    this.#placed = [...rows.keys()].map((name) => name.slice(placedRows.length));
    return this.#placed;
  }

  /** One that can't be placed is tried again when the history is opened the next time. */
  async place(relayId: string | undefined, letter: KeptLetter, tries = 0): Promise<void> {
    const { ended, log, storeBoot } = this.app;
    // Behind the lock there are no chats, and a friend would be taken for a stranger.
    if (!storeBoot.isOpen) return;
    try {
      await placeLetter(this.app, letter);
      // The next letter needn't wait for this.
      if (relayId !== undefined) this.app.aside("letter_fail", this.#notePlaced(relayId));
    } catch (error) {
      if (ended.aborted) return;
      logError(log, "letter_fail", error);
      const last = tries + 1 === mostTries;
      if (last) log("error", "letter_dropped", { from: shortId(letter.from) });
      await this.#write(relayId, last ? null : writeLetter(letter, tries + 1));
    }
  }

  async #notePlaced(relayId: string): Promise<void> {
    this.#placed.push(relayId);
    const rows = new Map<string, string | null>([
      [letterRows + relayId, null],
      [placedRows + relayId, "1"],
    ]);
    if (this.#placed.length > mostPlaced) rows.set(placedRows + this.#placed.shift(), null);
    await this.app.messageStore.saveSessions(rows);
  }

  async #write(relayId: string | undefined, row: string | null): Promise<void> {
    if (relayId === undefined) return;
    await this.app.messageStore.saveSessions(new Map([[letterRows + relayId, row]]));
  }
}
