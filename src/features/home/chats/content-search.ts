import type { AppState } from "#core/hall.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import { isOver, type Message } from "#records/message.ts";

const pause = 250;

/** Looks through the messages of all chats whenever the user pauses in their typing. */
export class ContentSearch {
  /** By the ids of the chats, the one with the newest match first, and so within each. */
  hits: ReadonlyMap<string, readonly Message[]> = new Map();
  /** It isn't known yet whether there are any for what was typed last. */
  isSearching = false;
  #searchSeq = 0;
  #searchDebounce: Timer | undefined;

  constructor(private readonly app: AppState) {}

  schedule(text: string): void {
    this.stop();
    this.isSearching = text !== "";
    const { app } = this;
    if (text === "") this.hits = new Map();
    else this.#searchDebounce = app.clock.after(pause, () => app.aside("search_fail", this.#search(text)));
  }

  /** Cancels the pending search, and ignores the results of any that is still running. */
  stop(): void {
    this.#searchSeq++;
    this.#searchDebounce?.stop();
  }

  async #search(text: string): Promise<void> {
    const asked = this.#searchSeq;
    // When it fails, what was found for the text before would pass for its matches.
    const hits = new Map<string, Message[]>();
    try {
      for (const [chat, message] of await this.app.chatHistory.searchAllChats(text))
        hits.set(chat, [...(hits.get(chat) ?? []), message]);
    } finally {
      if (asked === this.#searchSeq) {
        this.hits = hits;
        this.isSearching = false;
        this.app.changed();
      }
    }
  }
}

/** Without what was deleted, edited or has expired since it was found. */
export function stillIn(chat: Conversation, found: readonly Message[], now: number): Message[] {
  const loaded = new Map(chat.messages.map((message) => [message.id, message]));
  return found.filter((one) => {
    const { id, text } = one;
    if (isOver(one, now)) return false;
    const message = loaded.get(id);
    return message
      ? !message.deleted && message.text === text
      : !chat.historyComplete && !chat.removed.has(id);
  });
}
