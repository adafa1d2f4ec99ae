import { Family } from "#core/family.ts";
import type { EchoFocus, SavedPost } from "../state/v4-records.ts";

/** In the units of JavaScript. */
export const longestName = 40;

/** A post with the echo that it is in, as it is stored. */
export type StoredCard = SavedPost["card"];

/**
 * The user's own collections of posts, which they call Reruv. A post is kept as it was when it was first filed, for as long as
 * any collection has it.
 */
export class Collections extends Family {
  #filed: { readonly of: readonly EchoFocus[]; readonly keys: ReadonlySet<string> } | undefined;

  override storeClosed(): void {
    this.#filed = undefined;
  }

  get all(): readonly EchoFocus[] {
    return this.app.zidure.holdings.focus.value;
  }

  /** The newest first. */
  get saved(): readonly SavedPost[] {
    return this.app.zidure.holdings.saved.value;
  }

  get(id: string): EchoFocus | undefined {
    return this.all.find((one) => one.id === id);
  }

  /** Each card of a feed asks this with every change, so the answer is looked up in a set. */
  inFocus(key: string): boolean {
    if (this.#filed?.of !== this.all)
      this.#filed = { of: this.all, keys: new Set(this.all.flatMap(({ keys }) => keys)) };
    return this.#filed.keys.has(key);
  }

  isSaved(key: string): boolean {
    return this.savedCard(key) !== undefined;
  }

  savedCard(key: string): SavedPost | undefined {
    return this.saved.find((one) => one.key === key);
  }

  /** What a collection has of the posts that are still kept, in its own order. */
  postsOf({ keys }: EchoFocus): SavedPost[] {
    const saved = new Map(this.saved.map((one) => [one.key, one]));
    return keys.flatMap((key) => saved.get(key) ?? []);
  }

  /** Files a post, or takes it out again. */
  toggleInFocus(id: string, key: string, card: StoredCard, { community = false } = {}): void {
    const collection = this.get(id);
    if (!collection) return;
    const { keys } = collection;
    const isNew = !keys.includes(key);
    if (isNew && !this.isSaved(key)) {
      const post = { key, card, c: community, at: this.app.clock.now() };
      this.app.zidure.holdings.saved.value = [post, ...this.saved];
    }
    this.#put({ ...collection, keys: isNew ? [key, ...keys] : keys.filter((one) => one !== key) });
  }

  /** Nothing when the name is empty, too long or taken. */
  newFocus(typed: string): EchoFocus | undefined {
    const name = typed.trim();
    if (!this.#isFree(name)) return undefined;
    const at = this.app.clock.now();
    const collection = { id: this.#newId(at), name, at, keys: [] };
    this.#keep([collection, ...this.all]);
    return collection;
  }

  renameFocus(id: string, typed: string): boolean {
    const collection = this.get(id);
    const name = typed.trim();
    if (!collection || !this.#isFree(name, id)) return false;
    this.#put({ ...collection, name });
    return true;
  }

  clearFocus(id: string): void {
    const collection = this.get(id);
    if (collection) this.#put({ ...collection, keys: [] });
  }

  deleteFocus(id: string): void {
    this.#keep(this.all.filter((one) => one.id !== id));
  }

  /** Ids count microseconds, and the clock doesn't: two that are made at once still differ. */
  #newId(at: number): string {
    const known = this.all.map(({ id }) => Number(/^f(\d{1,16})$/.exec(id)?.[1] ?? 0));
    return `f${Math.max(at * 1000, ...known.map((one) => one + 1))}`;
  }

  #isFree(name: string, own?: string): boolean {
    const isTaken = this.all.some((one) => one.id !== own && one.name.toLowerCase() === name.toLowerCase());
    return name !== "" && name.length <= longestName && !isTaken;
  }

  #put(changed: EchoFocus): void {
    this.#keep(this.all.map((one) => (one.id === changed.id ? changed : one)));
  }

  /** What no collection has any more goes. */
  #keep(collections: EchoFocus[]): void {
    const { holdings, v4Document } = this.app.zidure;
    holdings.focus.value = collections;
    holdings.saved.value = this.saved.filter(({ key }) => this.inFocus(key));
    this.app.changed();
    v4Document.save();
  }
}
