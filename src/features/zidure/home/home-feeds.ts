import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Broadcast } from "../ads/broadcast.ts";
import { carriedBy } from "../posts/carried.ts";
import { feedKey, mergePublic, rowsOf } from "./feed-rows.ts";

/** After that the user is told that it failed. What comes later still counts. */
const longestWait = 10_000;

/** What the home of the public side shows: short posts in one feed, and long ones in another. */
export class HomeFeeds extends Family {
  #feeds = this.#empty();

  override storeClosed(): void {
    this.#feeds = this.#empty();
  }

  feed(form: V4Form): HomeFeed {
    return this.#feeds[form];
  }

  /** Shows what the user has just posted, without a refresh that would take away what they are reading. */
  posted(): void {
    const { feeds, profile } = this.app.zidure;
    const newest = feeds.homeFeed().find(({ echo }) => echo.id === profile.myVoiceId);
    if (!newest) return;
    for (const feed of Object.values(this.#feeds)) feed.addFirst(newest);
    this.app.changed();
  }

  #empty(): Record<V4Form, HomeFeed> {
    return { clip: new HomeFeed(this.app, "clip"), chapter: new HomeFeed(this.app, "chapter") };
  }
}

export class HomeFeed {
  /** It is being asked for. */
  loading = false;
  /** The last time nobody answered, and there is nothing to show. */
  failed = false;
  /** What somebody pays for to be shown among the posts. */
  broadcast: Broadcast | undefined;
  #cards: readonly WaveCard[] = [];
  #isAsked = false;
  /** The last time that it was asked for, and the last that was answered. */
  #asked = 0;
  #answered = 0;
  #rows: readonly WaveCard[] = [];

  constructor(
    private readonly app: AppState,
    private readonly form: V4Form,
  ) {}

  /** The same list for as long as the same posts are in it, so that no view is drawn without need. */
  get rows(): readonly WaveCard[] {
    const { posts, profile, v4 } = this.app.zidure;
    const own = profile.myVoiceId;
    const isGone = ({ echo, post }: WaveCard) =>
      echo.id === own && (posts.find(echo.id, post.id)?.removed ?? posts.fetchedAt(echo.id) > 0);
    const rows = rowsOf(
      this.#cards.filter((card) => !isGone(card)),
      this.form,
      v4,
    );
    const isSame = rows.length === this.#rows.length && rows.every((row, index) => row === this.#rows[index]);
    if (!isSame) this.#rows = rows;
    return this.#rows;
  }

  /** For the first look at it. */
  begin(): void {
    if (!this.#isAsked) void this.reload();
  }

  addFirst(card: WaveCard): void {
    this.#cards = mergePublic([card, ...this.#cards]);
  }

  /**
   * Fetches it anew, without what the user has seen meanwhile. False when nobody answered: then all stays as it was, since a
   * post that was just being read would be gone for good.
   */
  async reload(): Promise<boolean> {
    if (this.loading) return true;
    const { clock, zidure } = this.app;
    this.#isAsked = true;
    this.loading = true;
    this.failed = false;
    this.app.changed();
    this.app.aside("zidure_follows_fail", zidure.follows.syncFollows());
    const answered = await clock.within(longestWait, () => this.#load()).catch(() => false);
    this.loading = false;
    this.failed = !answered && this.rows.length === 0;
    this.app.changed();
    return answered;
  }

  async #load(): Promise<boolean> {
    const { feeds, follows, refreshes } = this.app.zidure;
    const turn = ++this.#asked;
    // What is seen only while this is under way is still being read.
    const reading = new Set(this.rows.filter((card) => !this.#isSeen(card)).map(feedKey));
    // Nobody is asked about those whom the user follows when there are none, so that is no answer.
    const followsAny = follows.attuned.size > 0;
    const [refusal, trending] = await Promise.all([refreshes.refreshHome(), feeds.wavesFeed(this.form)]);
    const answered = (followsAny && refusal === undefined) || trending.error === undefined;
    if (!answered) return false;
    // One that was given up may be overtaken by the next.
    if (turn < this.#answered) return true;
    this.#answered = turn;
    const followed = feeds.homeFeed().filter(({ echo }) => echo.kind === "voice");
    this.#cards = mergePublic(followed, trending.cards).filter(
      (card) => !this.#isSeen(card) || reading.has(feedKey(card)),
    );
    this.broadcast = trending.broadcast;
    this.failed = false;
    this.app.changed();
    return true;
  }

  #isSeen(card: WaveCard): boolean {
    const { echo, post } = carriedBy(card);
    return this.app.zidure.v4.isSeen(echo.id, post.id);
  }
}
