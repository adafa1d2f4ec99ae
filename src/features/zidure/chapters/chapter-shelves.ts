import { Family } from "#core/family.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { askFeeds, type LastPages } from "../feeds/ask-feeds.ts";
import { type FeedItem, feedKey, isOfCommunity } from "../feeds/feed-item.ts";
import { readableOf } from "../feeds/readable.ts";
import { type Shelves, shelvesOf } from "./shelves.ts";

const nothing: Shelves = { watch: [], read: [] };

/** The long posts of those whom the user follows, and of everybody, as a wide window shows them. */
export class ChapterShelves extends Family {
  shelves = nothing;
  loading = false;
  /** The last time nobody answered, and there is nothing to show. */
  failed = false;
  #items: readonly FeedItem[] = [];
  #last: LastPages = {};
  #isAsked = false;
  #askedAt = 0;
  #turn = 0;

  override storeClosed(): void {
    this.#turn++;
    this.shelves = nothing;
    this.#items = [];
    this.#last = {};
    this.failed = false;
    this.#isAsked = false;
  }

  /** For the first look at them. */
  begin(): void {
    if (!this.#isAsked) void this.reload();
  }

  get isEmpty(): boolean {
    return this.shelves.read.length + this.shelves.watch.length === 0;
  }

  /** What those whom the user follows have posted since needs no refresh. */
  addNew(): void {
    const known = new Set(this.#items.map(feedKey));
    const isNew = (card: WaveCard) =>
      card.post.form === "chapter" && card.post.created > this.#askedAt && !known.has(feedKey(card));
    const come = this.app.zidure.feeds.homeFeed().filter(isNew);
    if (come.length > 0) this.#show([...come, ...this.#items]);
  }

  /** What the user has just posted needs no refresh. */
  addFirst(item: FeedItem): void {
    this.#show([item, ...this.#items]);
  }

  async reload(): Promise<void> {
    if (this.loading) return;
    const { storeBoot } = this.app;
    this.#isAsked = true;
    this.#askedAt = this.app.connection.toldByRelay;
    this.loading = true;
    this.failed = false;
    this.app.changed();
    const turn = ++this.#turn;
    const answered = await askFeeds(this.app, "chapter", this.#last, ({ items }) => {
      // The lock may have come, or the next time.
      if (turn === this.#turn && storeBoot.isOpen) this.#show(items);
    });
    this.loading = false;
    if (!storeBoot.isOpen) return;
    this.failed = !answered && this.isEmpty;
    this.app.changed();
  }

  #show(items: readonly FeedItem[]): void {
    this.#items = items;
    const opened = items.flatMap((item) => readableOf(this.app, item) ?? []);
    const cards = opened.flatMap((item) => (isOfCommunity(item) ? [] : item));
    this.shelves = shelvesOf(cards, this.app.zidure.v4, opened.filter(isOfCommunity));
    this.app.changed();
  }
}
