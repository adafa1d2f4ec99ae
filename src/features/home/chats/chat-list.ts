import type { AppState } from "#core/hall.ts";
import { foundByName } from "#features/people/contacts/found-by-name.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { ActivityOrder } from "./activity-order.ts";
import { ContentSearch, stillIn } from "./content-search.ts";
import { allChats, notebooks, oneCircle, type QuickView } from "./quick-views.ts";

export type Section = "requests" | "main" | "archived" | "blocked";

/** What was found in one chat. */
export interface Match {
  chat: Conversation;
  /** The newest first. */
  found: readonly Message[];
}

/** A chat that is listed, for what was found in it or for itself. */
type Row = Pick<Match, "chat"> & Partial<Match>;

/** What the list shows. Its lists stay the same ones for as long as the same is in them. */
export interface Listing extends Record<Section, readonly Conversation[]> {
  quick: QuickView;
  /** The archive stands above the other chats: a search has found the closest name in there. */
  isArchiveFirst: boolean;
  /** Chats that are listed only for what was written in them. */
  matches: readonly Match[];
  /** The unread messages of the main section. */
  unread: number;
  /** Also in chats that are filtered out. */
  anyUnread: boolean;
  /** Why there is nothing, or nobody but Velmura itself. */
  vacancy: "loading" | "unreadable" | "noMatches" | "noneInView" | "noChats" | undefined;
}

/** Which chats the user sees, and in which section and order. */
export class ChatList {
  #quick = allChats;
  #query = "";
  #order = new ActivityOrder();
  #contents: ContentSearch;
  /** Dropped with each new search or view, whose rows come at once, also while the pointer moves. */
  #listing: Listing | undefined;
  #stale = true;
  /** Runs while the rows stay where they are. */
  #hold: Timer | undefined;

  constructor(private readonly app: AppState) {
    this.#contents = new ContentSearch(app);
  }

  /** Keeps the listing current. Returns a function that stops that. */
  follow(): () => void {
    const { app } = this;
    this.#stale = true;
    const end = app.listen(() => {
      this.#stale = true;
    });
    return () => {
      end();
      this.#contents.stop();
    };
  }

  /** However much has changed meanwhile, it is worked out once. */
  get listing(): Listing {
    if (this.#stale || !this.#listing) this.#listing = this.#list(this.#listing);
    this.#stale = false;
    return this.#listing;
  }

  /**
   * Keeps the rows where they are for so many milliseconds, while the user may aim at one: if another came into its place, the click would
   * open that. New ones come below.
   */
  holdRows(duration: number): void {
    this.#hold?.stop();
    this.#hold = this.app.clock.after(duration, () => this.releaseRows());
  }

  /** Puts the rows in their order again. */
  releaseRows(): void {
    this.#hold?.stop();
    this.#hold = undefined;
    this.app.changed();
  }

  search(text: string): void {
    this.#listing = undefined;
    this.#query = text.trim().toLowerCase();
    this.#contents.schedule(text.trim());
    this.app.changed();
  }

  /** What the Enter key opens, also where that is still looked for. None if the user goes on typing meanwhile. */
  async findFirst(): Promise<Row | undefined> {
    const query = this.#query;
    const isSearching = () => query === this.#query && this.#contents.isSearching;
    await this.app.until(() => !isSearching() || this.#first !== undefined);
    return query === this.#query ? this.#first : undefined;
  }

  /** Switches the quick view. Matches in message texts are dropped until the query is edited again. */
  choose(quick: QuickView): void {
    this.#listing = undefined;
    this.#quick = quick;
    this.#contents.schedule("");
    this.app.changed();
  }

  /** How many chats a view would show, in all its sections. */
  countOf(quick: QuickView): number {
    if (quick === notebooks) return this.app.reruv.focusConversations.length;
    const { app } = this;
    return this.#named(app.conversations.chatConversations.filter((chat) => quick.shows(chat, app))).length;
  }

  get #first(): Row | undefined {
    const { requests, main, matches, archived, blocked, isArchiveFirst } = this.listing;
    const [named] = isArchiveFirst ? archived : main;
    if (named) return { chat: named };
    // Until then, the matches are those of the text before.
    if (this.#contents.isSearching) return undefined;
    const last = blocked[0] ?? requests[0];
    return matches[0] ?? (last && { chat: last });
  }

  #list(before: Listing | undefined): Listing {
    const { app } = this;
    this.#followCircle();
    const chats = app.conversations.chatConversations;
    const inView: Record<Section, Conversation[]> = { requests: [], main: [], archived: [], blocked: [] };
    for (const chat of chats) if (this.#quick.shows(chat, app)) inView[sectionOf(app, chat)].push(chat);
    const requests = this.#named(inView.requests);
    const main = this.#named(this.#order.of(inView.main, app.clock.now()));
    const archived = this.#named(inView.archived);
    const blocked = this.#named(inView.blocked);
    const listed = [...requests, ...main, ...archived, ...blocked];
    const matches = this.#matchesIn(chats, listed);
    const [closest] = this.#named([...main.slice(0, 1), ...archived.slice(0, 1)]);
    // While the chats are still being loaded, there is nothing to aim at.
    const held = this.#hold && before?.main.length ? before : undefined;
    return {
      quick: this.#quick,
      isArchiveFirst: this.#query !== "" && closest === archived[0],
      requests: kept(before?.requests, held ? remaining(held.requests, requests) : requests),
      main: kept(before?.main, held ? inOrderOf(held.main, main) : main),
      archived: kept(before?.archived, archived),
      blocked: kept(before?.blocked, blocked),
      matches: kept(before?.matches, matches, isSame),
      unread: main.reduce((sum, { unread }) => sum + unread, 0),
      anyUnread: chats.some(
        ({ contact, unread }) => unread > 0 && !app.chatSettings.isArchived(contact.accountId),
      ),
      vacancy: this.#vacancy(chats, listed.length + matches.length),
    };
  }

  /** The circle that is shown can be renamed or deleted. */
  #followCircle(): void {
    const shown = this.#quick.circle;
    if (shown?.id === undefined) return;
    const circle = this.app.circles.circle(shown.id);
    if (circle?.name !== shown.name) this.#quick = circle ? oneCircle(circle) : allChats;
  }

  /** The chats whose names the user looks for, the closest first. */
  #named(chats: readonly Conversation[]): readonly Conversation[] {
    const { contacts, requests } = this.app;
    return foundByName(chats, this.#query, (chat) => ({
      name: contacts.contactDisplay(chat.contact),
      waits: requests.waits(chat),
    }));
  }

  #matchesIn(chats: readonly Conversation[], listed: readonly Conversation[]): Match[] {
    const { hits } = this.#contents;
    if (hits.size === 0) return [];
    const byId = new Map(chats.map((chat) => [chat.contact.id, chat]));
    for (const { contact } of listed) byId.delete(contact.id);
    return [...hits].flatMap(([id, found]) => {
      const chat = byId.get(id);
      const left = chat ? stillIn(chat, found, this.app.connection.sharedNow) : [];
      return chat && left.length > 0 ? [{ chat, found: left }] : [];
    });
  }

  #vacancy(chats: readonly Conversation[], shown: number): Listing["vacancy"] {
    const { contacts, quiet, storeBoot } = this.app;
    if (this.#query) return shown === 0 && !this.#contents.isSearching ? "noMatches" : undefined;
    if (shown === 0 && !storeBoot.isOpen && !storeBoot.storeSettled) return "loading";
    // A history of a newer version has a card of its own.
    if (storeBoot.unreadable && !quiet.decoyActive)
      return storeBoot.dbFromFuture === undefined ? "unreadable" : undefined;
    // Everybody has the official chat, and a newcomer needs the way to their first friend all the same.
    if (chats.every(({ contact }) => contacts.isOfficial(contact.accountId))) return "noChats";
    return shown === 0 ? "noneInView" : undefined;
  }
}

function sectionOf({ blocks, chatSettings, requests }: AppState, { contact, group }: Conversation): Section {
  const { accountId } = contact;
  if (blocks.isBlocked(accountId)) return "blocked";
  if (!group && requests.isRequest(accountId)) return "requests";
  return chatSettings.isArchived(accountId) ? "archived" : "main";
}

function isSame({ found: before }: Match, { found: now }: Match): boolean {
  return before.length === now.length && before.every((message, index) => message === now[index]);
}

/** What of the old list is also in the new one, in its old order. */
function remaining<T>(old: readonly T[], fresh: readonly T[]): readonly T[] {
  const still = new Set(fresh);
  return old.filter((one) => still.has(one));
}

/** The new list in the order of the old one, with what that lacks below. */
function inOrderOf<T>(old: readonly T[], fresh: readonly T[]): readonly T[] {
  return [...new Set([...remaining(old, fresh), ...fresh])];
}

/** The old list where the new one is like it, so that nothing is drawn again. */
function kept<T>(
  old: readonly T[] | undefined,
  fresh: readonly T[],
  same: (a: T, b: T) => boolean = Object.is,
): readonly T[] {
  return old?.length === fresh.length && old.every((one, i) => same(one, fresh[i] as T)) ? old : fresh;
}
