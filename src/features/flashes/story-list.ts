import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import { rowOfStory, type StoryItem, storyFromRow } from "./story-item.ts";

/** The Flashes that this device knows: the user's own, also past ones, and those of others for as long as they last. */
export class StoryList extends Family {
  /** The oldest first; those that came since the start follow in their order. */
  #items: readonly StoryItem[] = [];
  #expiry: Timer | undefined;
  /** Before that, one that is missing may still be there. */
  isRead = false;

  override async storeOpened(): Promise<void> {
    const { blocks, endings, messageStore, storeBoot } = this.app;
    if (endings.mayDelete) await messageStore.purgeExpiredStories(endings.now);
    const rows = await messageStore.loadStories();
    const kept = rows.map(storyFromRow);
    const ids = new Set(kept.map(({ id }) => id));
    // The lock may have closed meanwhile, or something have been posted.
    if (!storeBoot.isOpen) return;
    this.isRead = true;
    this.#set([...kept, ...this.#items.filter(({ id }) => !ids.has(id))]);
    // Somebody may have been blocked behind the lock, or while the disk was full.
    const isUnwanted = ({ author }: StoryItem) => blocks.isBlocked(author);
    await this.app.aside("story_delete_fail", this.drop(isUnwanted));
  }

  override storeClosed(): void {
    this.isRead = false;
    this.#set([]);
  }

  override async chatDeleted({ contact }: Conversation): Promise<void> {
    const { accountId } = contact;
    if (accountId) await this.drop(({ author }) => author === accountId);
  }

  /** The last one with this id. */
  byId(id: string): StoryItem | undefined {
    return this.#items.findLast((item) => item.id === id);
  }

  isLive(item: StoryItem | undefined): item is StoryItem {
    return item !== undefined && item.expires >= this.app.endings.now;
  }

  /** While it can be seen. */
  liveById(id: string): StoryItem | undefined {
    const item = this.byId(id);
    return this.isLive(item) ? item : undefined;
  }

  get myStories(): StoryItem[] {
    return this.storiesOf("");
  }

  /** The live ones of an author; the user's own for an empty one. */
  storiesOf(author: string): StoryItem[] {
    return this.#items.filter((item) => (item.mine ? "" : item.author) === author && this.isLive(item));
  }

  hasUnviewedFrom(author: string): boolean {
    return this.#items.some((item) => item.author === author && !item.viewed && this.isLive(item));
  }

  /** Other people with something live. Those of whom the user hasn't seen all come first. */
  get storyAuthors(): string[] {
    const { unviewed, viewed } = this.authorsByNews;
    return [...unviewed, ...viewed];
  }

  /**
   * Other people with something live, apart by whether the user has seen all of it. Whoever has no chat here couldn't be blocked in it
   * either, so theirs wait for one.
   */
  get authorsByNews(): { unviewed: string[]; viewed: string[] } {
    const { contacts } = this.app;
    const others = this.#items.filter(
      (item) => !item.mine && this.isLive(item) && contacts.hasContact(item.author),
    );
    const unviewed = new Set(others.filter(({ viewed }) => !viewed).map(({ author }) => author));
    const all = new Set(others.map(({ author }) => author));
    return { unviewed: [...unviewed], viewed: [...all].filter((author) => !unviewed.has(author)) };
  }

  /** All of the user's own that are kept, the newest first. */
  get myStoryHistory(): StoryItem[] {
    return this.#items
      .filter(({ mine }) => mine)
      .toReversed()
      .toSorted((a, b) => b.ts - a.ts);
  }

  /** How many live ones pass this test. */
  count(test: (item: StoryItem) => boolean): number {
    return this.#items.filter((item) => test(item) && this.isLive(item)).length;
  }

  /** What an author is called. */
  nameFor(author: string): string {
    const contact = this.app.conversations.byAccount(author)?.contact;
    return contact ? this.app.contacts.contactDisplay(contact) : `velmura:${author.slice(0, 6)}`;
  }

  /** Adds a Flash. It is listed at once, and this settles when it is on the disk. One that can't be kept goes again. */
  async insert(item: StoryItem): Promise<void> {
    this.#set([...this.#items.filter(({ id }) => id !== item.id), item]);
    try {
      await this.app.messageStore.insertStory(rowOfStory(item));
    } catch (error) {
      this.#set(this.#items.filter((one) => one.id !== item.id));
      throw error;
    }
  }

  /** In memory only: the row is up to the caller. Gives what it is now; nothing when it is gone. */
  change(id: string, how: Partial<StoryItem>): StoryItem | undefined {
    const before = this.byId(id);
    if (!before) return undefined;
    const after = { ...before, ...how };
    this.#set(this.#items.map((item) => (item === before ? after : item)));
    return after;
  }

  /** Takes them off this device, with all that was fetched of them. Gives whether there were any. */
  async drop(goes: (item: StoryItem) => boolean): Promise<boolean> {
    const gone = this.forget(goes);
    for (const { id } of gone) await this.app.messageStore.deleteStory(id);
    return gone.length > 0;
  }

  /** Takes Flashes out of memory, with all that was fetched of them, and gives them. Their rows are up to the caller. */
  forget(goes: (item: StoryItem) => boolean): StoryItem[] {
    const gone = this.#items.filter(goes);
    if (gone.length > 0) this.#set(this.#items.filter((item) => !goes(item)));
    for (const { id } of gone) this.app.flashes.media.forget(id);
    return gone;
  }

  #set(items: readonly StoryItem[]): void {
    this.#items = items;
    this.#awaitExpiry();
    this.app.changed();
  }

  /** Looks when the next one ends, and each minute, since a computer that slept or whose clock was set wakes no timer in time. */
  #awaitExpiry(): void {
    const { clock, endings } = this.app;
    this.#expiry?.stop();
    this.#expiry = undefined;
    if (this.#items.length === 0) return;
    const left = this.#items.map(({ expires }) => expires + 1 - endings.now).filter((ms) => ms > 0);
    const next = Math.min(...left, minute);
    this.#expiry = clock.after(next, () => this.#purge());
  }

  async #purge(): Promise<void> {
    const { endings, messageStore } = this.app;
    const { now } = endings;
    const isOver = ({ expires, mine }: StoryItem) => !mine && expires < now;
    if (endings.mayDelete && this.forget(isOver).length > 0) await messageStore.purgeExpiredStories(now);
    else this.#set(this.#items);
  }
}
