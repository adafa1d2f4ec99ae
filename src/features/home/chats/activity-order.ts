import { type Conversation, lastArrival } from "#records/conversation.ts";

interface Standing {
  readonly chat: Conversation;
  /** Its place among those that were given, which decides between equal times. */
  place: number;
  at: number;
  /** What the chat was like when `at` was taken. */
  rev: number;
  loaded: number;
}

/**
 * Sorts chats by their last activity. It only reads the messages of chats that have changed, and only sorts when
 * one has moved, starting from the previous order.
 */
export class ActivityOrder {
  /** As they were given. */
  #given: Standing[] = [];
  #sorted: Standing[] = [];
  #chats: readonly Conversation[] = [];

  /** The chats with the latest activity first. Gives the list of the last time unless it differs. */
  of(chats: readonly Conversation[], now: number): readonly Conversation[] {
    const same = chats.length === this.#given.length && this.#given.every(({ chat }, i) => chat === chats[i]);
    if (!same) this.#take(chats);
    let moved = !same;
    for (const standing of this.#given) moved = refresh(standing, now) || moved;
    if (moved) {
      this.#sorted.sort((a, b) => b.at - a.at || a.place - b.place);
      this.#chats = this.#sorted.map(({ chat }) => chat);
    }
    return this.#chats;
  }

  #take(chats: readonly Conversation[]): void {
    const known = new Map(this.#given.map((standing) => [standing.chat, standing]));
    this.#given = chats.map((chat, place) =>
      Object.assign(known.get(chat) ?? { chat, at: 0, rev: -1, loaded: 0 }, { place }),
    );
    this.#sorted = [...this.#given];
  }
}

/** Gives whether its time has changed. */
function refresh(standing: Standing, now: number): boolean {
  const { chat, at } = standing;
  // The length is compared too, since loading messages from the history doesn't raise `rev`.
  if (standing.rev === chat.rev && standing.loaded === chat.messages.length && at <= now) return false;
  standing.rev = chat.rev;
  standing.loaded = chat.messages.length;
  const latest = Math.max(lastArrival(chat) ?? 0, chat.sortTs ?? 0);
  // What came while the clock here was ahead goes by when it was sent.
  standing.at = latest <= now ? latest : Math.min(now, chat.messages.at(-1)?.sentAt ?? now);
  return standing.at !== at;
}
