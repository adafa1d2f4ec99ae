import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Broadcast } from "../ads/broadcast.ts";
import { carriedBy } from "../posts/carried.ts";
import { askFeeds, type Found, type LastPages } from "./ask-feeds.ts";
import { type FeedItem, feedKey, isOfCommunity } from "./feed-item.ts";
import { rowsOf } from "./feed-rows.ts";
import { readableOf } from "./readable.ts";

/** What the home of the public side shows: short posts in one feed, and long ones in another. */
export class HomeFeeds extends Family {
  #feeds = this.#empty();
  /** Whether the store is open. Before that nothing is drawn: nobody can ask for posts, or knows what the user has seen and chosen. */
  isOpen = false;

  override storeOpened(): void {
    this.isOpen = true;
    this.app.changed();
  }

  override storeClosed(): void {
    this.isOpen = false;
    const { chapter, clip } = this.#feeds;
    this.#feeds = this.#empty({ chapter: chapter.shown, clip: clip.shown });
  }

  feed(form: V4Form): HomeFeed {
    return this.#feeds[form];
  }

  /** Shows what the user has just posted, without a refresh that would take away what they are reading. */
  posted(): void {
    const { feeds, profile, shelf } = this.app.zidure;
    const newest = feeds.homeFeed().find(({ echo }) => echo.id === profile.myVoiceId);
    if (!newest) return;
    for (const feed of [...Object.values(this.#feeds), shelf]) feed.addFirst(newest);
    this.app.changed();
  }

  #empty(before?: Record<V4Form, ReadonlySet<string>>): Record<V4Form, HomeFeed> {
    return {
      clip: new HomeFeed(this.app, "clip", before?.clip),
      chapter: new HomeFeed(this.app, "chapter", before?.chapter),
    };
  }
}

export class HomeFeed {
  /** It is being asked for. */
  loading = false;
  /** The last time nobody answered, and there is nothing to show. */
  failed = false;
  /** What somebody pays for to be shown among the posts. */
  broadcast: Broadcast | undefined;
  readonly #last: LastPages = {};
  #items: readonly FeedItem[] = [];
  #isAsked = false;
  /** The last time that it was asked for, and the last that was answered. */
  #asked = 0;
  #answered = 0;
  #rows: readonly FeedItem[] = [];
  ledTo: { readonly item: FeedItem } | undefined;

  constructor(
    private readonly app: AppState,
    private readonly form: V4Form,
    /** Which posts the lock has taken from the user's eyes. They come back once, also those that were seen. */
    private before: ReadonlySet<string> = new Set(),
  ) {}

  /** Which posts the user has before them, or had when the lock came. */
  get shown(): ReadonlySet<string> {
    return new Set([...this.before, ...this.#items.map(feedKey)]);
  }

  /** What the feed shows. It is one list for as long as the same posts are in it, so that no view is drawn without need. */
  get rows(): readonly FeedItem[] {
    const { zidure } = this.app;
    const { communities, posts, profile, v4 } = zidure;
    const own = profile.myVoiceId;
    const isGone = ({ echo, post }: WaveCard) =>
      echo.id === own && (posts.find(echo.id, post.id)?.removed ?? posts.fetchedAt(echo.id) > 0);
    const isThere = (item: FeedItem) =>
      isOfCommunity(item) ? communities.memberships.isWanted(item) : zidure.wants(item) && !isGone(item);
    // Whoever takes a repost back goes on reading what it carried.
    const items = this.#items.flatMap((item) =>
      !isOfCommunity(item) && isGone(item) ? (readableOf(this.app, item) ?? []) : item,
    );
    const rows = rowsOf(items.filter(isThere), this.form, v4);
    const isSame = rows.length === this.#rows.length && rows.every((row, index) => row === this.#rows[index]);
    if (!isSame) this.#rows = rows;
    return this.#rows;
  }

  /** For the first look at it. */
  begin(): void {
    if (!this.#isAsked) void this.reload();
  }

  get isEmpty(): boolean {
    return this.rows.length === 0;
  }

  /** Once the user has read all that is here, this puts above it what has come since of those whom they follow. */
  addNew(): void {
    if (this.#answered === 0 || this.rows.some((item) => !this.#isSeen(item))) return;
    const { feeds } = this.app.zidure;
    const unseen = feeds.homeFeed().filter((card) => card.echo.kind === "voice" && !this.#isSeen(card));
    for (const card of unseen.reverse()) this.addFirst(card);
    this.app.changed();
  }

  /** For a user whom the dot has led here: what is new stands above all that they have yet to read, and is in sight. */
  showNew(): void {
    if (this.#answered === 0) return;
    const { feeds, posts } = this.app.zidure;
    const isNew = ({ echo, post }: WaveCard) =>
      echo.kind === "voice" && posts.newPosts(echo.id).some(({ id }) => id === post.id);
    for (const card of feeds.homeFeed().filter(isNew).reverse()) this.addFirst(card);
    const [item] = this.rows;
    this.ledTo = item && { item };
    this.app.changed();
  }

  addFirst(card: WaveCard): void {
    // What was reposted from here stays where the user is reading it.
    if (!this.#items.some((item) => feedKey(item) === feedKey(card))) this.#items = [card, ...this.#items];
  }

  /**
   * Fetches it anew, without what the user has seen meanwhile. False when nobody answered: then all stays as it was, since a
   * post that was just being read would be gone for good.
   */
  async reload(): Promise<boolean> {
    if (this.loading) return true;
    const { zidure } = this.app;
    this.#isAsked = true;
    this.loading = true;
    this.failed = false;
    this.app.changed();
    this.app.aside("zidure_follows_fail", zidure.follows.syncFollows());
    this.app.aside("zidure_flashes_fail", zidure.flashes.reloadFlashes());
    const turn = ++this.#asked;
    const seen = new Set(this.#items.filter((item) => this.#isSeen(item)).map(feedKey));
    const answered = await askFeeds(this.app, this.form, this.#last, (found) =>
      this.#take(found, turn, seen),
    );
    this.loading = false;
    this.failed = !answered && this.rows.length === 0;
    this.app.changed();
    return answered;
  }

  #take({ broadcast, items }: Found, turn: number, seen: ReadonlySet<string>): void {
    // An answer that was given up may be overtaken by the next.
    if (turn < this.#answered) return;
    this.#answered = turn;
    // What is seen only while this is under way is still being read, also when it has only just come.
    const reading = new Set([...this.shown].filter((key) => !seen.has(key)));
    this.before = new Set();
    this.#items = items.filter((item) => !this.#isSeen(item) || reading.has(feedKey(item)));
    this.broadcast = broadcast;
    this.failed = false;
    this.app.changed();
  }

  #isSeen(item: FeedItem): boolean {
    const { v4 } = this.app.zidure;
    if (isOfCommunity(item)) return v4.isSeen(item.community, item.id);
    const { echo, post } = carriedBy(item);
    return v4.isSeen(echo.id, post.id);
  }
}
