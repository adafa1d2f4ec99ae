import type { AppState } from "../../app/app-state.ts";
import type { Timer } from "../../platform/clock.ts";
import type { Message } from "../../records/message.ts";

const pause = 250;

/** What was found in one chat. */
export interface ContentHit {
  /** The oldest of them. */
  message: Message;
  count: number;
}

/** Looks through the messages of all chats whenever the user pauses in their typing. */
export class ContentSearch {
  /** By the ids of the chats, the one with the newest match first. */
  hits: ReadonlyMap<string, ContentHit> = new Map();
  #searchSeq = 0;
  #searchDebounce: Timer | undefined;

  constructor(private readonly app: AppState) {}

  schedule(text: string): void {
    this.stop();
    const { app } = this;
    if (text === "") this.hits = new Map();
    else this.#searchDebounce = app.clock.after(pause, () => app.aside("search_fail", this.#search(text)));
  }

  /** No answer to what was asked until now counts any more. */
  stop(): void {
    this.#searchSeq++;
    this.#searchDebounce?.stop();
  }

  async #search(text: string): Promise<void> {
    const asked = this.#searchSeq;
    const found = await this.app.chatHistory.searchAllChats(text);
    if (asked !== this.#searchSeq) return;
    const hits = new Map<string, ContentHit>();
    for (const [chat, message] of found) hits.set(chat, { message, count: (hits.get(chat)?.count ?? 0) + 1 });
    this.hits = hits;
    this.app.changed();
  }
}
