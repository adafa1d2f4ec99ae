import type { Membership } from "#records/zidure/communities/membership.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { Keeper } from "../state/kept-document.ts";
import { flag, integers, time } from "../state/kept-forms.ts";
import { milestoneOf } from "./milestones.ts";

const mostNoticed = 400;
/** Of one notice. */
const mostLines = 7;

export interface ReplyItem {
  readonly echo: PublicEcho;
  readonly mine: EchoPost;
  readonly reply: EchoPost;
}

export interface CountItem {
  readonly echo: PublicEcho;
  readonly post: EchoPost;
  /** How many reposts, or the number of likes that was reached. */
  readonly count: number;
  readonly unread: boolean;
}

/** The user's posts in an echo, and what others replied to them. */
interface Mine {
  readonly posts: readonly EchoPost[];
  readonly replies: readonly Omit<ReplyItem, "echo">[];
}

/** What others did with the user's posts, as far as the posts at hand tell, and how much of it the user has seen. */
export class PublicActivity extends Keeper {
  /** The bell's dot asks with each change of anything, and there may be thousands of posts. */
  readonly #found = new WeakMap<readonly EchoPost[], Mine>();
  #ownReplies: { lists: readonly { posts: readonly EchoPost[] }[]; cards: readonly WaveCard[] } = {
    lists: [],
    cards: [],
  };
  readonly #repliesSeen = this.document.keep("replies_seen", time);
  readonly #repostsSeen = this.document.keep("rp_seen", integers);
  readonly #likesSeen = this.document.keep("amp_seen", integers);
  /** The time of the newest request to talk that the bell has told of. */
  readonly #requestsBelled = this.document.keep("bell_req_seen", time);
  /** How much waited in each of the user's communities when they last looked at the notifications. It outlasts the lock. */
  readonly #communitiesBelled = new Map<string, number>();
  readonly #noticed = this.document.keep("noticed", integers);
  readonly #noticedPrimed = this.document.keep("noticed_primed", flag);

  override storeClosed(): void {
    this.#ownReplies = { lists: [], cards: [] };
  }

  /** Tells of replies to the user and likes of their posts that a refresh has brought. */
  raiseEchoActivity(id: string, before: readonly EchoPost[], now: readonly EchoPost[]): void {
    const { log, notices, program, settings, zidure } = this.app;
    const echo = zidure.follows.attuned.get(id);
    const isLooking = zidure.posts.echoInFront === id && program.platform.front.inFront;
    if (!echo || isLooking || settings.notifyPolicy === "off") return;
    const { lang } = program;
    const earlier = new Map(before.map((post) => [post.id, post]));
    const isMine = ({ pn }: EchoPost) => zidure.keys.isMine(id, pn);
    const mine = new Map(now.filter(isMine).map((post) => [post.id, post]));

    const replies = now.flatMap((post) => {
      const answered = mine.get(post.parent ?? "");
      if (!answered || earlier.has(post.id) || isMine(post) || post.removed) return [];
      if (!zidure.wants({ echo, post })) return [];
      const who = EchoPost.letters(post);
      return lang.say([answered.parent ? "{0} replied to your reply" : "{0} replied to your post", who]);
    });
    const likes = [...mine.values()].flatMap((post) => {
      const known = earlier.get(post.id);
      if (!known || post.amp <= known.amp) return [];
      return lang.say([
        post.parent ? "Your reply was liked · {0}" : "Your post was liked · {0}",
        String(post.amp),
      ]);
    });
    const lines = [...replies, ...likes];
    if (lines.length === 0) return;
    notices.notifyEcho(id, PublicEcho.display(echo), lines.slice(0, mostLines).join("\n"));
    log("notif", "echo_activity", { n: lines.length });
  }

  /** Replies of others to the user's posts, the newest first. */
  repliesToMe(): ReplyItem[] {
    const items = this.#mine().flatMap(([echo, { replies }]) =>
      replies
        .filter(({ reply }) => isLive(reply) && this.app.zidure.wants({ echo, post: reply }))
        .map((one) => ({ echo, ...one })),
    );
    return items.sort((one, other) => other.reply.created - one.reply.created);
  }

  /** What the user has replied as their @handle, the newest first. It is the same list until another refresh. */
  get ownReplies(): readonly WaveCard[] {
    const { follows, keys, posts } = this.app.zidure;
    const lists = Array.from(follows.attuned.values(), (echo) => ({ echo, posts: posts.of(echo.id) }));
    const last = this.#ownReplies;
    const isSame =
      last.lists.length === lists.length && lists.every((one, at) => one.posts === last.lists[at]?.posts);
    if (isSame) return last.cards;
    const cards = lists.flatMap(({ echo, posts }) =>
      posts
        .filter(({ parent, pn, removed }) => parent !== undefined && !removed && keys.isMyVoiceKey(pn))
        .map((post) => ({ echo, post })),
    );
    cards.sort((one, other) => other.post.created - one.post.created);
    this.#ownReplies = { lists, cards };
    return cards;
  }

  /** The user's posts that were reposted: first those of which the user doesn't know. */
  repostsOfMine(): CountItem[] {
    const found = new Map<string, CountItem>();
    for (const [echo, { posts }] of this.#mine())
      for (const post of posts) {
        const counts = isLive(post) && !post.parent && !EchoPost.isResound(post) && post.resounds > 0;
        if (!counts || found.has(post.id)) continue;
        const unread = post.resounds > (this.#repostsSeen.value.get(post.id) ?? 0);
        found.set(post.id, { echo, post, count: post.resounds, unread });
      }
    return [...found.values()].sort(
      (one, other) => Number(other.unread) - Number(one.unread) || other.post.created - one.post.created,
    );
  }

  /** The user's posts with many likes, those with most first. */
  ampMilestones(): CountItem[] {
    const items = this.#mine().flatMap(([echo, { posts }]) =>
      posts.flatMap((post) => {
        const count = milestoneOf(post.amp);
        if (!count || !isLive(post)) return [];
        return { echo, post, count, unread: count > (this.#likesSeen.value.get(post.id) ?? 0) };
      }),
    );
    return items.sort((one, other) => other.post.amp - one.post.amp);
  }

  /** When the newest reply was written that the user has seen. */
  get repliesSeenAt(): number {
    return this.#repliesSeen.value;
  }

  get repliesUnread(): number {
    return this.repliesToMe().filter(({ reply }) => reply.created > this.#repliesSeen.value).length;
  }

  get milestonesUnread(): number {
    return this.ampMilestones().filter(({ unread }) => unread).length;
  }

  markRepliesSeen(): void {
    const newest = this.repliesToMe()[0]?.reply.created ?? 0;
    if (newest <= this.#repliesSeen.value) return;
    this.#repliesSeen.value = newest;
    this.#keep();
  }

  markRepostsSeen(): void {
    this.#markCounts(this.repostsOfMine(), this.#repostsSeen.value);
  }

  markMilestonesSeen(): void {
    this.#markCounts(this.ampMilestones(), this.#likesSeen.value);
  }

  /**
   * When each item of the list of notifications was first noticed. They are given with times of their own, which count for what
   * was there when the list was first drawn, and for the oldest where there are more than can be remembered.
   */
  noticedAt(items: ReadonlyMap<string, number>): ReadonlyMap<string, number> {
    const noticed = this.#noticed.value;
    const now = this.#noticedPrimed.value ? this.app.clock.now() : undefined;
    const latest = [...items].sort(([, one], [, other]) => other - one).slice(0, mostNoticed);
    const added = latest.filter(([name]) => !noticed.has(name));
    for (const [name, own] of added) noticed.set(name, now ?? own);
    if (noticed.size > mostNoticed) {
      const listed = new Set(latest.map(([name]) => name));
      const others = [...noticed]
        .filter(([name]) => !listed.has(name))
        .sort(([, one], [, other]) => one - other);
      for (const [name] of others.slice(0, noticed.size - mostNoticed)) noticed.delete(name);
    }
    if (added.length > 0) this.document.saveSoon();
    return new Map(Array.from(items, ([name, own]) => [name, noticed.get(name) ?? own]));
  }

  /** Forgets the noticed names that begin like this and aren't among the present ones. They are over, and are news when they come again. */
  forgetNoticed(beginning: string, present: ReadonlySet<string>): void {
    const noticed = this.#noticed.value;
    const over = [...noticed.keys()].filter((name) => name.startsWith(beginning) && !present.has(name));
    for (const name of over) noticed.delete(name);
    if (over.length > 0) this.document.saveSoon();
  }

  /** The list of notifications has been drawn. */
  notificationsDrawn(): void {
    if (this.#noticedPrimed.value) return;
    this.#noticedPrimed.value = true;
    this.document.save();
  }

  /** Whether the bell has a dot. */
  get bellDot(): boolean {
    const { communities, inbox } = this.app.zidure;
    const withNews = [...communities.memberships.mine.values()].filter((one) => this.#hasNews(one));
    if (this.#hasNewRequests) return true;
    if (withNews.length > 0) return true;
    return this.repliesUnread + this.milestonesUnread + inbox.mentionsUnread + inbox.reportsUnread > 0;
  }

  markBellSeen(): void {
    const { communities, inbox, requests } = this.app.zidure;
    for (const one of communities.memberships.mine.values()) this.#bellIn(one);
    inbox.markReportsSeen();
    const newest = Math.max(this.#requestsBelled.value, ...requests.voiceRequests.map(({ at }) => at));
    if (newest === this.#requestsBelled.value) return;
    this.#requestsBelled.value = newest;
    this.#keep();
  }

  get #hasNewRequests(): boolean {
    return this.app.zidure.requests.voiceRequests.some(({ at }) => at > this.#requestsBelled.value);
  }

  #hasNews(community: Membership): boolean {
    const waiting = this.app.zidure.communities.memberships.waitingIn(community);
    const belled = this.#communitiesBelled.get(community.id) ?? 0;
    // What was read since makes room for what comes next.
    if (waiting < belled) this.#bellIn(community);
    return waiting > belled;
  }

  #bellIn(community: Membership): void {
    const { memberships, reading } = this.app.zidure.communities;
    // Before its posts are here, more may wait than can be told.
    const least = reading.hasFetched(community) ? 0 : (this.#communitiesBelled.get(community.id) ?? 0);
    this.#communitiesBelled.set(community.id, Math.max(least, memberships.waitingIn(community)));
  }

  /** All that waits behind the Zidure tab: new posts of whom the user follows, and messages in their private Varos. */
  get echoActivity(): number {
    const { zidure } = this.app;
    const inVaros = zidure.privateVaros.echoConvos.map(({ unread }) => unread);
    const inPublic = [...zidure.follows.attuned.keys()].map((echo) => zidure.posts.publicNewCount(echo));
    return [...inVaros, ...inPublic].reduce((sum, count) => sum + count, 0);
  }

  /** Whether there is any of it, or somebody new asks to talk. The Zidure tab has a dot for it. */
  get hasEchoActivity(): boolean {
    const { follows, posts, privateVaros } = this.app.zidure;
    return (
      this.#hasNewRequests ||
      privateVaros.echoConvos.some(({ unread }) => unread > 0) ||
      [...follows.attuned.keys()].some((echo) => posts.hasNew(echo))
    );
  }

  isConductorOf({ conductor, id }: PublicEcho): boolean {
    return conductor !== "" && this.app.zidure.keys.in(id)?.pub === conductor;
  }

  isModOf(echo: PublicEcho): boolean {
    return this.isConductorOf(echo) || echo.mods.includes(this.app.zidure.keys.in(echo.id)?.pub ?? "");
  }

  #mine(): [PublicEcho, Mine][] {
    const { follows, posts } = this.app.zidure;
    return Array.from(follows.attuned.values(), (echo) => [
      echo,
      this.#mineAmong(echo.id, posts.of(echo.id)),
    ]);
  }

  #mineAmong(echo: string, posts: readonly EchoPost[]): Mine {
    const known = this.#found.get(posts);
    if (known) return known;
    const isMine = ({ pn }: EchoPost) => this.app.zidure.keys.isMine(echo, pn);
    const mine = new Map(posts.filter(isMine).map((post) => [post.id, post]));
    const replies = posts.flatMap((reply) => {
      const answered = mine.get(reply.parent ?? "");
      return answered && !isMine(reply) ? { mine: answered, reply } : [];
    });
    const found = { posts: [...mine.values()], replies };
    this.#found.set(posts, found);
    return found;
  }

  #markCounts(items: readonly CountItem[], seen: Map<string, number>): void {
    const unread = items.filter((item) => item.unread);
    if (unread.length === 0) return;
    for (const { count, post } of unread) seen.set(post.id, count);
    this.#keep();
  }

  #keep(): void {
    this.document.save();
    this.app.changed();
  }
}

function isLive({ removed, status }: EchoPost): boolean {
  return !removed && status === "live";
}
