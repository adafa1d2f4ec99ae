import { day } from "#core/durations.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { EchoApiError, notConnected } from "../service/echo-api-error.ts";
import type { FetchedPosts } from "../service/post-calls.ts";
import { readingRefusals, refusalText } from "../service/refusal-texts.ts";
import type { Acting } from "../state/acting.ts";
import { Keeper } from "../state/kept-document.ts";
import { integers, textSet } from "../state/kept-forms.ts";

/** The service looks for so many by name. */
const mostOpened = 10;
/** For one look at an echo. */
const mostViews = 50;
/**
 * Of an echo that nobody has open, so many of the newest are kept, and as many that answer nothing: it may have thousands, and the user
 * follow hundreds.
 */
const latestPosts = 100;
/** What has changed is asked for so long. Then all comes anew: the service notes no change for what a post quotes, or for a deleted profile. */
const newsLast = day;
const deepestThread = 64;
/** One list for all echoes without posts: a view that got a new one each time would never come to rest. */
const none: readonly EchoPost[] = [];

/** What is at hand of an echo, so that only what is new has to be fetched. */
interface Held {
  /** When all of it was fetched, and not only what was new. */
  readonly at: number;
  /** The service's number of the last change in it. */
  readonly until: number;
  /** Nothing was left out that a reader would miss. */
  readonly isWhole: boolean;
  /** What was asked for by name. */
  readonly opened: readonly string[];
}

interface Fetched {
  readonly answer: FetchedPosts;
  /** What was at hand when they were asked for. */
  readonly before: ReadonlySet<string>;
  /** What is at hand with it, unless there is only what has changed. */
  readonly held: Held;
}

/** The posts that were fetched, of each echo that the user follows or has open. */
export class PublicPosts extends Keeper {
  /** The echo whose posts a screen shows, as that says. The user may have turned to another tab. */
  viewingEcho: string | undefined;
  /** The one that the user has before them. */
  echoInFront: string | undefined;
  readonly #posts = this.untilLock(new Map<string, readonly EchoPost[]>());
  /** Echoes that are open without being followed, and how many have each open. */
  readonly #reading = this.untilLock(new Map<string, PublicEcho>());
  readonly #readers = this.untilLock(new Map<string, number>());
  /** By echo, the posts that are open, one above the other. They may be older than all that an answer has otherwise. */
  readonly #opened = this.untilLock(new Map<string, readonly string[]>());
  readonly #fetchedAt = this.untilLock(new Map<string, number>());
  readonly #held = this.untilLock(new Map<string, Held>());
  /** Echoes in which the user has posted: of these, all posts are looked through for answers to them. */
  readonly #spokenIn = this.document.keep("spoken_in", textSet);
  /** The tab's mark asks with each change of anything, and an echo may have thousands of posts. */
  readonly #new = new WeakMap<
    readonly EchoPost[],
    { seen: number; isFollowed: boolean; found: readonly EchoPost[] }
  >();
  /** When the newest post that the user has seen was written, by echo. */
  readonly #seen = this.document.keep("seen", integers);

  override storeClosed(): void {
    this.viewingEcho = undefined;
    this.echoInFront = undefined;
  }

  get publicPosts(): ReadonlyMap<string, readonly EchoPost[]> {
    return this.#posts;
  }

  of(echo: string): readonly EchoPost[] {
    return this.#posts.get(echo) ?? none;
  }

  /** As it is now: a refresh replaces the objects. */
  find(echo: string, post: string): EchoPost | undefined {
    return this.of(echo).findLast(({ id }) => id === post);
  }

  /** The post at the top of the thread that this one is in, as far as it is at hand. */
  threadRootOf(echo: string, post: string): string {
    const parents = new Map(this.of(echo).map(({ id, parent }) => [id, parent]));
    let root = post;
    for (let steps = 0; steps < deepestThread; steps++) {
      const parent = parents.get(root);
      if (!parent || !parents.has(parent)) break;
      root = parent;
    }
    return root;
  }

  fetchedAt(echo: string): number {
    return this.#fetchedAt.get(echo) ?? 0;
  }

  /** The service knew nothing of it when it was last asked. */
  isMissing(echo: string): boolean {
    return this.#fetchedAt.has(echo) && !this.#posts.has(echo);
  }

  /** The record of an echo that is followed or open. */
  publicEchoOf(echo: string): PublicEcho | undefined {
    return this.app.zidure.follows.attuned.get(echo) ?? this.#reading.get(echo);
  }

  /** Takes out those of the user's own that still wait in the list, though a moderator has decided on them. */
  decided(echo: string, posts: ReadonlySet<string>): void {
    const left = this.of(echo).filter((post) => !(posts.has(post.id) && EchoPost.isPending(post)));
    if (left.length === this.of(echo).length) return;
    this.#posts.set(echo, left);
    this.app.changed();
  }

  /** Adds a post, which a refresh may have brought already. */
  add(echo: string, post: EchoPost): void {
    this.#posts.set(echo, [...this.of(echo).filter(({ id }) => id !== post.id), post]);
    this.#noteSpoken(echo, [post]);
    this.app.changed();
  }

  /** An echo isn't followed any more. Whoever has it open reads on. */
  unfollowed(id: string, echo: PublicEcho | undefined): void {
    if (echo && this.#readers.has(id)) this.#reading.set(id, echo);
    else this.forget(id);
  }

  forget(echo: string): void {
    this.#posts.delete(echo);
    this.#reading.delete(echo);
    this.#fetchedAt.delete(echo);
    this.#held.delete(echo);
  }

  /** Fetches an echo and its posts anew. Gives what went wrong, if anything did. */
  fetchPublicPosts(echo: string): Promise<string | undefined> {
    return this.#attempt(() => this.#load(echo));
  }

  /** Fetches an echo and its posts for somebody who begins to look at all of them: that counts as a view of each. */
  loadPublicPosts(echo: string): Promise<string | undefined> {
    return this.#attempt(() => this.reload(echo));
  }

  /** Fetches an echo and its posts anew for callers who say in their own words what went wrong. */
  async reload(echo: string): Promise<void> {
    const posts = await this.#load(echo);
    this.app.aside("zidure_views_fail", this.#countViews(echo, posts));
  }

  /** For echoes that are followed. Gives whether it went through. */
  async refreshOnePublic(echo: string): Promise<boolean> {
    const { follows, pending } = this.app.zidure;
    try {
      const fetched = await this.#fetch(echo, { isWhole: this.#isOpen(echo) });
      if (!follows.attuned.has(echo)) return true;
      this.#keep(echo, fetched);
      await pending.syncMyPending(echo);
      return true;
    } catch (error) {
      const code = error instanceof EchoApiError ? error.code : undefined;
      if (code === "gone") {
        follows.gone(echo);
        return true;
      }
      if (code === "no_echo") {
        // The relay has lost what it had, and may get it back.
        this.#posts.delete(echo);
        this.#held.delete(echo);
        this.#fetchedAt.set(echo, this.app.clock.now());
        return true;
      }
      refusalText(this.app, error, {}, String);
      return false;
    }
  }

  /** Somebody reads an echo, followed or not, with a post that has to be there. They end it with `endPublicRead`. */
  beginPublicRead(echo: string, post?: string): void {
    this.#readers.set(echo, (this.#readers.get(echo) ?? 0) + 1);
    if (post) this.#opened.set(echo, [...(this.#opened.get(echo) ?? []), post].slice(-mostOpened));
    this.app.log("echo", "thread_read");
  }

  /**
   * Fetches an echo for somebody who reads it as it is now. They end it with `endPublicRead`, also when it couldn't be fetched, and get to
   * know why.
   */
  async readPublicThread(echo: string, { postId }: { postId?: string } = {}): Promise<string | undefined> {
    this.beginPublicRead(echo, postId);
    const refusal = await this.fetchPublicPosts(echo);
    if (postId && !refusal) void this.countPublicView(echo, postId);
    return refusal;
  }

  /** The last reader takes the posts along, unless the echo is followed. */
  endPublicRead(echo: string): void {
    const left = (this.#readers.get(echo) ?? 0) - 1;
    if (left > 0) {
      this.#readers.set(echo, left);
      return;
    }
    this.#readers.delete(echo);
    this.#opened.delete(echo);
    if (!this.#reading.delete(echo)) return;
    if (!this.app.zidure.follows.attuned.has(echo)) this.forget(echo);
    this.app.changed();
  }

  /** The user follows it from now on. */
  readingEnded(echo: string): void {
    this.#reading.delete(echo);
  }

  /** Tells the service once a day that somebody has seen the post, and not who. It never fails. */
  async countPublicView(echo: string, post: string): Promise<void> {
    await this.#view(echo, post);
  }

  markPublicSeen(echo: string): void {
    const before = this.#seen.value.get(echo) ?? 0;
    const newest = this.of(echo).reduce((latest, { created }) => Math.max(latest, created), before);
    if (newest === before) return;
    this.#seen.value.set(echo, newest);
    this.document.save();
    this.app.changed();
  }

  /** The user knows of all replies. Where there are new posts as well, those are still to be seen. */
  markRepliesSeen(): void {
    for (const echo of this.app.zidure.follows.attuned.keys())
      if (this.hasNew(echo) && this.newPosts(echo).every(({ parent }) => parent)) this.markPublicSeen(echo);
  }

  /**
   * For as long as the user has the feed before them, they know of whatever is new, and `came` is called with it. Returns a function
   * that ends it.
   */
  followNew(came: () => void): () => void {
    const look = () => {
      const news = [...this.app.zidure.follows.attuned.keys()].filter((echo) => this.hasNew(echo));
      for (const echo of news) this.markPublicSeen(echo);
      if (news.length > 0) came();
    };
    look();
    return this.app.listen(look);
  }

  /** What others have posted since the user last looked. */
  newPosts(id: string): EchoPost[] {
    return this.#newIn(id).filter(this.#wantedIn(id));
  }

  publicNewCount(id: string): number {
    return this.newPosts(id).length;
  }

  /** Whether there are any. It is asked with each change of anything, and the first such post answers it. */
  hasNew(id: string): boolean {
    return this.#newIn(id).some(this.#wantedIn(id));
  }

  #wantedIn(id: string): (post: EchoPost) => boolean {
    const echo = this.publicEchoOf(id);
    return (post) => echo !== undefined && this.app.zidure.wants({ echo, post });
  }

  #newIn(echo: string): readonly EchoPost[] {
    const { follows, keys } = this.app.zidure;
    const isFollowed = follows.isFollowed(echo);
    const seen = this.#seen.value.get(echo) ?? 0;
    const posts = this.of(echo);
    const known = this.#new.get(posts);
    if (known?.seen === seen && known.isFollowed === isFollowed) return known.found;
    const mine = new Set(posts.filter(({ pn }) => keys.isMine(echo, pn)).map(({ id }) => id));
    // Where the user has only liked something or answered, what answers them is news, and nothing else.
    const concerns = ({ parent }: EchoPost) => isFollowed || mine.has(parent ?? "");
    const isNew = (post: EchoPost) =>
      post.created > seen && !post.removed && !mine.has(post.id) && concerns(post);
    const found = posts.filter(isNew);
    this.#new.set(posts, { seen, isFollowed, found });
    return found;
  }

  /** Gives the posts of an echo that is followed or being read. */
  async #load(id: string): Promise<readonly EchoPost[]> {
    const { follows, pending, profile } = this.app.zidure;
    const { changes } = profile;
    const echo = await this.#reader(id).api.show(id);
    if (!echo) {
      this.forget(id);
      throw new EchoApiError("no_echo", 404);
    }
    const fetched = await this.#fetch(id, { isWhole: true });
    if (!follows.attuned.has(id)) {
      // The user has stopped following it meanwhile.
      if (!this.#readers.has(id)) return [];
      this.#reading.set(id, echo);
    }
    profile.recordCame(echo, changes);
    this.#keep(id, fetched);
    await pending.syncMyPending(id);
    return this.of(id);
  }

  async #attempt(load: () => Promise<unknown>): Promise<string | undefined> {
    const { access } = this.app.zidure;
    if (access.publicGate) return access.publicGate;
    try {
      await load();
      return undefined;
    } catch (error) {
      return refusalText(this.app, error, readingRefusals, (code) => `Could not load (${code}).`);
    }
  }

  /** Whether somebody reads an echo, or it is the user's own profile, which they see as a whole. */
  #isOpen(echo: string): boolean {
    return this.#readers.has(echo) || this.viewingEcho === echo || this.app.zidure.profile.myVoiceId === echo;
  }

  /** Where earlier posts are at hand, only what has changed since has to come. */
  async #fetch(echo: string, { isWhole }: Pick<Held, "isWhole">): Promise<Fetched> {
    const at = this.app.clock.now();
    const opened = this.#opened.get(echo) ?? [];
    const held = this.#held.get(echo);
    const isEnough =
      held !== undefined &&
      (held.isWhole || !isWhole) &&
      opened.every((post) => held.opened.includes(post)) &&
      Math.abs(at - held.at) < newsLast;
    const isAll = isWhole || this.#spokenIn.value.has(echo);
    const before = new Set(this.of(echo).map(({ id }) => id));
    const answer = await this.#reader(echo).ask((api, token) =>
      api.posts(echo, token, {
        opened,
        latest: isAll ? undefined : latestPosts,
        since: isEnough ? held.until : undefined,
      }),
    );
    this.app.zidure.follows.noteFounded(echo, answer);
    // The posts that were held may be gone by now, and the news alone is nothing without them.
    if (answer.isNews && !this.#held.has(echo)) return this.#fetch(echo, { isWhole });
    return { answer, before, held: { at, isWhole: isAll, opened, until: answer.until } };
  }

  /** Answers may overtake each other: an earlier one mustn't bring back what was deleted since. */
  #joined(echo: string, { answer, before, held }: Fetched): { posts: readonly EchoPost[]; held: Held } {
    const posts = this.of(echo);
    const last = this.#held.get(echo);
    const isLate = last !== undefined && answer.until < last.until;
    if (answer.isNews && last)
      return isLate
        ? { posts, held: last }
        : { posts: withNews(posts, answer), held: { ...last, until: answer.until } };
    if (isLate) return { posts: joined(answer.posts, posts), held: { ...held, until: last.until } };
    // The answer may be too old to have what the user has posted meanwhile.
    return {
      posts: joined(
        answer.posts,
        posts.filter(({ id }) => !before.has(id)),
      ),
      held,
    };
  }

  /** Whoever has asked for them, the user is told of what is new, unless they have the echo before them. */
  #keep(echo: string, fetched: Fetched): void {
    // The lock may have come first.
    if (!this.document.isOpen) return;
    const before = this.of(echo);
    const { held, posts } = this.#joined(echo, fetched);
    const kept = this.#isOpen(echo) ? posts : this.#latest(echo, posts);
    this.#held.set(echo, kept === posts ? held : { ...held, isWhole: false, opened: [] });
    this.#fetchedAt.set(echo, this.app.clock.now());
    if (kept === before) return;
    for (const post of kept) post.liked = this.app.zidure.likes.likedByMe(echo, post.id);
    this.#posts.set(echo, kept);
    this.#noteSpoken(echo, posts);
    this.app.zidure.appearance.learnMyPnPhoto(echo, posts);
    this.app.zidure.inbox.postsCame(echo, posts);
    if (before.length > 0) this.app.zidure.activity.raiseEchoActivity(echo, before, posts);
    this.app.changed();
  }

  #noteSpoken(echo: string, posts: readonly EchoPost[]): void {
    const { keys } = this.app.zidure;
    if (this.#spokenIn.value.has(echo) || !posts.some(({ pn }) => keys.isMine(echo, pn))) return;
    this.#spokenIn.value.add(echo);
    this.document.save();
  }

  /** With all of the user's own and the answers to them, from which their notifications are made. */
  #latest(echo: string, posts: readonly EchoPost[]): readonly EchoPost[] {
    const now = this.app.connection.toldByRelay;
    const mine = new Set(posts.filter(({ pn }) => this.app.zidure.keys.isMine(echo, pn)).map(({ id }) => id));
    const lasting = posts.filter(({ expiresMs = now + 1 }) => expiresMs > now);
    const topLevel = lasting.filter(({ parent }) => !parent).slice(-latestPosts);
    const latest = new Set([...lasting.slice(-latestPosts), ...topLevel]);
    const kept = posts.filter((post) => latest.has(post) || mine.has(post.id) || mine.has(post.parent ?? ""));
    return kept.length < posts.length ? kept : posts;
  }

  async #countViews(echo: string, posts: readonly EchoPost[]): Promise<void> {
    // A Vazad counts when its viewer shows it.
    const shown = posts.filter((post) => !post.parent && !post.removed && !EchoPost.isFlash(post));
    for (const { id } of shown.slice(-mostViews)) if (!(await this.#view(echo, id))) return;
  }

  async #view(echo: string, post: string): Promise<boolean> {
    const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
    try {
      const reader = this.#reader(echo);
      const view = EchoPublicCrypto.blindToken(reader.pair, `view:${post}:${day}`);
      await reader.ask((api, token) => api.view(echo, post, token, view));
      return true;
    } catch {
      return false;
    }
  }

  #reader(echo: string): Acting {
    const reader = this.app.zidure.as(echo, { voice: false });
    if (!reader) throw notConnected();
    return reader;
  }
}

/** The posts with what has changed of them. Gives the list as it was where nothing has. */
function withNews(posts: readonly EchoPost[], { counts, posts: changed }: FetchedPosts): readonly EchoPost[] {
  const known = new Map(posts.map((post) => [post.id, post]));
  const counted = counts.flatMap((one) => {
    const post = known.get(one.id);
    return post ? { ...post, ...one } : [];
  });
  // A post that was removed may be older than all that is at hand.
  const news = [...counted, ...changed.filter(({ id, removed }) => !removed || known.has(id))];
  return news.length > 0 ? joined(posts, news) : posts;
}

/** Of a post that is in both, the newer one. The oldest come first. */
function joined(posts: readonly EchoPost[], newer: readonly EchoPost[]): readonly EchoPost[] {
  const all = new Map([...posts, ...newer].map((post) => [post.id, post]));
  return [...all.values()].sort((one, other) => one.created - other.created);
}
