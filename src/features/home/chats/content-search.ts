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
  #running = new AbortController();
  #searchDebounce: Timer | undefined;

  constructor(private readonly app: AppState) {}

  schedule(text: string): void {
    this.stop();
    this.isSearching = text !== "";
    if (text === "") {
      this.hits = new Map();
      return;
    }
    const { app } = this;
    this.#running = new AbortController();
    const { signal } = this.#running;
    this.#searchDebounce = app.clock.after(pause, () => app.aside("search_fail", this.#search(text, signal)));
  }

  /** Ends the search that is pending or running, and nobody hears what it has found. */
  stop(): void {
    this.isSearching = false;
    this.#running.abort();
    this.#searchDebounce?.stop();
  }

  async #search(text: string, ended: AbortSignal): Promise<void> {
    // When it fails, what was found for the text before would pass for its matches.
    const hits = new Map<string, Message[]>();
    try {
      for (const [chat, message] of await this.app.chatHistory.searchAllChats(text, ended))
        hits.set(chat, [...(hits.get(chat) ?? []), message]);
    } finally {
      if (!ended.aborted) {
        this.hits = hits;
        this.isSearching = false;
        this.app.changed();
      }
    }
  }
}

/** The found messages without what was deleted, edited or has expired since. */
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
