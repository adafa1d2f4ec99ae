import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asInteger, asObject, asObjects, asText } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import { Pace } from "#core/pace.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { pathOf } from "#net/address.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost, SealedFile } from "#records/zidure/communities/community-post.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import { type Answer, readAll } from "../../service/asked.ts";
import { EchoApiError } from "../../service/echo-api-error.ts";
import { notAvailable } from "../../service/refusal-texts.ts";
import { codeOf } from "../keys/member-requests.ts";
import type { MemberKeys } from "../keys/my-marks.ts";
import { openPost, recount, sealedPostOf } from "./opening.ts";
import { SharedRuns } from "./shared-runs.ts";
import type { Standing, Standings } from "./standing.ts";

/** A post together with the community that it is in, as feeds show it. */
export interface CommunityCard {
  readonly community: Membership;
  readonly post: CommunityPost;
}

export interface Refused {
  /** What the user reads. */
  readonly error?: string;
  /** The service's word for it. */
  readonly code?: string | undefined;
}

/** Published keys are fetched so often at most, in milliseconds. */
const openKeysPause = 10 * minute;
const keyLength = 32;
const mostTries = 3;

/** Brings communities and their posts onto this device, as their members or as visitors see them. */
export class CommunityReading extends Family {
  readonly #refreshes = new SharedRuns((id) => this.#refresh(id));
  readonly #standings = new SharedRuns((id) => this.#refresh(id, { posts: false }));
  readonly #openKeys = this.untilLock(new OncePer(this.app.clock, openKeysPause));
  readonly #pace = new Pace(this.app.clock);
  /** Requests are numbered, so that a late answer doesn't bring back what has changed since it was asked for. */
  #asked = 0;
  /** From which number on an answer counts. */
  #counting = new WeakMap<Membership, number>();
  /** The memberships whose posts are here. The lock takes them away. */
  readonly #fetched = new WeakSet<Membership>();
  /** The posts that came with the last refresh. */
  readonly #newest = new WeakMap<Membership, ReadonlySet<string>>();

  /**
   * Fetches a community that the user has joined, and does what its staff owe it. Whoever has just changed something asks for
   * it `anew`. Gives what went wrong, if anything did.
   */
  refreshCommunity(id: string, how: { readonly anew?: boolean } = {}): Promise<string | undefined> {
    return this.#refreshes.run(id, how);
  }

  /**
   * Fetches a community without its posts, for whoever only needs to know where the user stands, or to have done what its staff owe it.
   * Gives what went wrong, if anything did.
   */
  refreshStanding(id: string, how: { readonly anew?: boolean } = {}): Promise<string | undefined> {
    return this.#standings.run(id, how);
  }

  hasFetched(membership: Membership): boolean {
    return this.#fetched.has(membership);
  }

  /** Whether the posts of each community that the user is in are here. */
  get hasFetchedAll(): boolean {
    const { mine } = this.app.zidure.communities.memberships;
    return [...mine.values()].every((one) => !Membership.isActive(one) || this.hasFetched(one));
  }

  /**
   * Changes something on top of how the service describes a community now. It is tried again when another device of the staff was
   * quicker. `send` gets what tells the service which description it builds on.
   */
  async changePresent(
    membership: Membership,
    send: (basis: { readonly was?: string }) => Promise<void>,
  ): Promise<string | undefined> {
    for (let tries = 1; ; tries++) {
      const refusal = await this.refreshStanding(membership.id, { anew: true });
      if (refusal) return refusal;
      const { version } = membership.info;
      try {
        await send(version === undefined ? {} : { was: version });
        return undefined;
      } catch (error) {
        if (codeOf(error) !== "outdated" || tries === mostTries) throw error;
      }
    }
  }

  /**
   * Fetches all communities of the user, also those that may have let them in meanwhile: nothing else leads to one that is in no
   * list. Gives whether any of them has answered.
   */
  async refreshAll(): Promise<boolean> {
    const { mine } = this.app.zidure.communities.memberships;
    const due = [...mine.values()].filter((one) => Membership.isActive(one) || Membership.waits(one));
    const refusals = await Promise.all(due.map(({ id }) => this.refreshCommunity(id)));
    return refusals.some((refusal) => refusal === undefined);
  }

  /** Looks into an open community without joining it. */
  async visit(id: string): Promise<Refused> {
    const { marks, memberships, requests } = this.app.zidure.communities;
    const { access } = this.app.zidure;
    if (access.publicGate) return { error: access.publicGate };
    if (marks.isElsewhere(id)) return { error: notAvailable };
    const asked = this.ask();
    const before = postIds(memberships.visited.get(id));
    try {
      const answer = await this.#readOpen(id);
      const info = infoOf(id, answer.community ?? {});
      const visited = memberships.visit(info);
      takeOpenKeys(visited, answer.keys);
      await this.#takePosts(visited, answer, before);
      const mine = memberships.mine.get(id);
      // This answer says nothing of where the user stands: one that does, and was asked for before, still counts.
      if (mine && this.#counts(mine, asked)) change(mine, { info });
      this.app.changed();
      return {};
    } catch (error) {
      const code = codeOf(error);
      // The community has become Exclusive: what was open before isn't any more.
      if (code === "not_open") memberships.forgetVisit(id);
      return { error: requests.refusal(error), code };
    }
  }

  /** Posts of open communities, for everybody. The "wide" ones are for search. */
  async openFeed(
    form: V4Form,
    { wide = false } = {},
  ): Promise<Refused & { readonly items: readonly CommunityCard[] }> {
    const { access } = this.app.zidure;
    const { claims, marks, memberships, requests } = this.app.zidure.communities;
    if (access.publicGate) return { error: access.publicGate, items: [] };
    try {
      const q: Record<string, string> = wide ? { pool: "wide" } : { topics: "", form };
      const answer = await access.echoApi.v4Get("/api/echo/open_feed", { q });
      const communities = readAll(answer.communities, CommunityInfo.fromJson).filter(
        ({ id }) => !marks.isElsewhere(id),
      );
      const shown = new Map(communities.map((info) => [info.id, memberships.visit(info)]));
      for (const key of asObjects(answer.keys)) {
        const community = shown.get(asText(key.community) ?? "");
        if (community) takeOpenKeys(community, [key]);
      }
      const items: CommunityCard[] = [];
      for (const item of asObjects(answer.items)) {
        const community = shown.get(asText(item.community) ?? "");
        const post = community && orNone(() => this.#opened(community, item));
        if (!community || post?.text === undefined) continue;
        await this.#pace.turn();
        add(community, post);
        items.push({ community, post });
      }
      claims.prove(items.map(({ post }) => post));
      return { items };
    } catch (error) {
      return { error: requests.refusal(error), code: codeOf(error), items: [] };
    }
  }

  /** One post, fetched with its community if it isn't here. */
  async communityPost(id: string, post: string): Promise<CommunityCard | undefined> {
    const { memberships } = this.app.zidure.communities;
    const { mine, visited } = memberships;
    const isMember = memberships.readsAsMember(id);
    const found = cardIn((isMember ? mine : visited).get(id), post);
    if (found && (isMember || found.post.text !== undefined)) return found;
    const refusal = await this.refreshThread(id, post);
    const card = cardIn((isMember ? mine : visited).get(id), post);
    // The post may have come, and only its replies haven't.
    return isMember || !refusal || card?.post.text !== undefined ? card : undefined;
  }

  /** Fetches a community, and a post with its replies also where that is too old to come along. */
  async refreshThread(id: string, post: string): Promise<string | undefined> {
    const { memberships } = this.app.zidure.communities;
    let refusal = memberships.readsAsMember(id) ? await this.refreshCommunity(id) : undefined;
    // Whom the staff have put out may read on as a visitor, where others may.
    if (!memberships.readsAsMember(id)) refusal = (await this.visit(id)).error;
    const membership = memberships.readingOf(id);
    if (refusal || !membership) return refusal;
    // A refresh has no room for all replies of a busy community.
    const { posts } = membership;
    const counted = posts.find(({ id }) => id === post)?.reverbs ?? 0;
    const replies = posts.filter(({ parent }) => parent === post).length;
    if (this.isNewest(membership, post) && replies >= counted) return undefined;
    return this.#readMore(membership, { before: "0", post });
  }

  /** Whether a post comes with each refresh. The user has read on to the others, or followed a link. */
  isNewest(membership: Membership, post: string): boolean {
    return this.#newest.get(membership)?.has(post) === true;
  }

  /** With the next refresh, only the newest posts are here. Nobody tells which of the older ones were removed. */
  beginAgain(id: string): void {
    const membership = this.app.zidure.communities.memberships.readingOf(id);
    if (membership) change(membership, { since: Number.POSITIVE_INFINITY });
  }

  /** Whether there are posts before those that are here, from a time whose keys the user has. */
  hasOlder({ keys, posts, since }: Membership): boolean {
    if (since === 0 || since === Number.POSITIVE_INFINITY) return false;
    const [oldest] = posts
      .filter(({ created, parent }) => !parent && created >= since)
      .sort((one, other) => one.created - other.created);
    return Math.min(...keys.keys()) <= (oldest?.epoch ?? Number.MAX_VALUE);
  }

  readOlder(membership: Membership): Promise<string | undefined> {
    return this.#readMore(membership, { before: String(membership.since) });
  }

  /** The user's own posts there, however old they are, that name an @handle by one of these keys. Fails as the requests do. */
  async postsNaming(
    voices: ReadonlySet<string>,
    membership: Membership,
    keys: MemberKeys,
  ): Promise<CommunityPost[]> {
    const { requests } = this.app.zidure.communities;
    const { id } = membership;
    const text = communityStatements.readMessage;
    const asking = { community: id, to: "sealed", keys, as: "member", text } as const;
    const signed: CommunityPost[] = [];
    for (let before: number | undefined = Number.MAX_SAFE_INTEGER; before !== undefined; ) {
      const answer: Answer = await requests.get(asking, { posts: "own", before: `${before}` });
      await this.#fetchOpenKeys(membership, answer.posts);
      for (const value of asObjects(answer.posts)) {
        await this.#pace.turn();
        const sealed = sealedPostOf(id, value);
        const claim = openPost(sealed.post, sealed, membership.keys);
        const known = membership.posts.find((one) => one.id === sealed.post.id);
        if (claim && voices.has(claim.key)) signed.push(known ?? sealed.post);
      }
      before = asInteger(answer.next);
    }
    return signed;
  }

  /** The plain bytes of a file in a post; nothing when it can't be had or opened. */
  async openFile(id: string, { id: file, k }: SealedFile): Promise<Uint8Array | undefined> {
    try {
      const sealed = await this.app.zidure.access.echoApi.v4Bytes(id, file);
      return sealed && (await communitySeal.openFile(sealed, unb64u(k)));
    } catch {
      return undefined;
    }
  }

  /** Adds a post that the user has just made. */
  addPost(membership: Membership, value: unknown): CommunityPost {
    const post = this.#opened(membership, value);
    add(membership, post);
    this.app.zidure.communities.claims.prove([post]);
    return post;
  }

  /** To be called before a request whose answer describes a community. */
  ask(): number {
    return ++this.#asked;
  }

  /**
   * Takes a new description over, unless something newer is known. Without `asked`, it is what the user has just changed
   * themselves.
   */
  describe(membership: Membership, info: CommunityInfo, asked = this.ask()): void {
    if (!this.#counts(membership, asked)) return;
    this.#counting.set(membership, asked);
    change(membership, { info });
  }

  /**
   * Makes a request that founds a community, asks to be let in or takes a new mark. Until it has ended, nobody can tell where
   * the user stands, so an answer that was asked for before doesn't count.
   */
  async changeStanding<Result>(membership: Membership, request: () => Promise<Result>): Promise<Result> {
    this.#counting.set(membership, Number.POSITIVE_INFINITY);
    try {
      return await request();
    } finally {
      this.#counting.set(membership, this.ask());
    }
  }

  /**
   * Takes over where the user stands in a community, as the service has it: after an answer that was lost, or for a record that
   * isn't among the user's own yet. Fails as the request does, and with "not_member" for somebody who isn't in.
   */
  async readStanding(
    membership: Membership,
    { asked = this.ask(), ...search }: Parameters<Standings["find"]>[1] & { readonly asked?: number } = {},
  ): Promise<MemberKeys> {
    const before = postIds(membership);
    const { standings } = this.app.zidure.communities;
    const standing = await standings.find(membership.id, search);
    if (!standing) throw new EchoApiError("not_member", 403);
    const { answer, keys, r } = standing;
    if (this.#counts(membership, asked)) {
      standings.settle(membership, r, keys);
      const description = asObject(answer.community);
      if (description) this.describe(membership, infoOf(membership.id, description), asked);
      takeStanding(membership, answer.me);
    }
    if (!Membership.isStaff(membership)) change(membership, { pendingRequests: 0 });
    this.#takeWrappedKeys(membership, answer.keys, standing);
    if (answer.posts !== undefined) {
      await this.#fetchOpenKeys(membership, answer.posts);
      await this.#takePosts(membership, answer, before);
    }
    return keys;
  }

  async #refresh(id: string, { posts = true } = {}): Promise<string | undefined> {
    const { duties, marks, memberships, requests } = this.app.zidure.communities;
    const membership = memberships.mine.get(id);
    if (!membership) return undefined;
    const isOver = () => memberships.mine.get(id) !== membership;
    let asked = 0;
    const read = () => {
      asked = this.ask();
      return this.readStanding(membership, { asked, posts, byItself: true });
    };
    return requests.attempt(marks.keysOf(id, membership.r), async () => {
      try {
        const keys = await read();
        this.app.changed();
        // Of several staff, one makes the new key. The others fetch it.
        if (
          Membership.isStaff(membership) &&
          !isOver() &&
          (await duties.run(membership, keys)) === "outdated"
        )
          await read();
      } catch (error) {
        const code = codeOf(error);
        const wasNeverFounded = code === "no_echo" && membership.state === "founding";
        // Another device may have taken a mark that comes of new words, which this one has yet to get.
        const isUnknown = code === "not_member" && !(await this.app.newWords.waitsForKeys());
        const isOut = isUnknown || code === "removed" || wasNeverFounded;
        if (isOut && !isOver() && this.#counts(membership, asked)) {
          change(membership, { state: "removed", pendingRequests: 0, refundable: false, lapsed: false });
          memberships.keep();
        }
        throw error;
      }
      if (!isOver()) {
        if (posts) this.#fetched.add(membership);
        this.app.zidure.notifications.communityRefreshed(membership);
        memberships.keep();
      }
      return undefined;
    });
  }

  /** Keys that were handed to the user, also under an earlier name. Those that are here already stay. */
  #takeWrappedKeys({ id, keys }: Membership, list: unknown, standing: Standing): void {
    const { marks } = this.app.zidure.communities;
    let earlier: readonly MemberKeys[] | undefined;
    const unwrap = (wrapped: string, { box }: MemberKeys) =>
      orNone(() => communitySeal.unwrap(unb64u(wrapped), box));
    for (const { epoch, wrapped } of asObjects(list)) {
      if (typeof epoch !== "number" || typeof wrapped !== "string" || keys.has(epoch)) continue;
      let key = unwrap(wrapped, standing.keys);
      if (!key) {
        earlier ??= marks.before(id, standing.r);
        for (const one of earlier) key ??= unwrap(wrapped, one);
      }
      if (key) keys.set(epoch, key);
    }
  }

  #counts(membership: Membership, asked: number): boolean {
    return asked >= (this.#counting.get(membership) ?? 0);
  }

  /** What anybody may read of an open community. */
  #readOpen(id: string, q: Readonly<Record<string, string>> = {}): Promise<Answer> {
    const { access, tokens } = this.app.zidure;
    const path = pathOf`/api/echo/${id}/open`;
    return tokens.withAttune(id, (attune) => access.echoApi.v4Get(path, { attune, q }));
  }

  /** An open community publishes its keys, also those from before the user came. */
  async #fetchOpenKeys(membership: Membership, posts: unknown): Promise<void> {
    const { id, info, keys } = membership;
    const isClosed = ({ epoch, sealed }: Answer) =>
      typeof sealed === "string" && !keys.has(asInteger(epoch) ?? 0);
    if (CommunityInfo.isHidden(info) || !asObjects(posts).some(isClosed) || !this.#openKeys.take(id)) return;
    try {
      const answer = await this.#readOpen(id);
      takeOpenKeys(membership, answer.keys);
    } catch {
      this.#openKeys.forget(id);
      this.app.log("echo", "v4_community_open_keys_unread");
    }
  }

  async #readMore(membership: Membership, q: Readonly<Record<string, string>>): Promise<string | undefined> {
    const { memberships, requests } = this.app.zidure.communities;
    const { id, since } = membership;
    const before = postIds(membership);
    const isAsked = ({ id, parent }: CommunityPost) => q.post !== undefined && [id, parent].includes(q.post);
    const add = async (answer: Answer) => {
      const posts = await this.#openAll(membership, answer.posts);
      const ids = new Set(posts.map(({ id }) => id));
      // What was asked for by its name, and didn't come, has been removed.
      const kept = membership.posts.filter(
        (one) => !ids.has(one.id) && !(before.has(one.id) && isAsked(one)),
      );
      change(membership, { posts: [...kept, ...posts] });
      // A refresh may have begun anew meanwhile, with other posts between those and these.
      if (!q.post && membership.since === since) change(membership, { since: asInteger(answer.next) ?? 0 });
      this.app.changed();
      return undefined;
    };
    if (memberships.readsAsMember(id))
      return requests.as("member", id, async (keys) => {
        const text = communityStatements.readMessage;
        const answer = await requests.get({ community: id, to: "sealed", keys, as: "member", text }, q);
        await this.#fetchOpenKeys(membership, answer.posts);
        return add(answer);
      });
    try {
      return await add(await this.#readOpen(id, q));
    } catch (error) {
      return requests.refusal(error);
    }
  }

  /**
   * In the order of the service. What the user has posted since it was asked, with those `before`, stays at the end, and so does what
   * is too old to come with a refresh.
   */
  async #takePosts(membership: Membership, answer: Answer, before: ReadonlySet<string>): Promise<void> {
    const posts = await this.#openAll(membership, answer.posts);
    const ids = new Set(posts.map(({ id }) => id));
    const next = asInteger(answer.next) ?? 0;
    // After a long time, there may be posts between the older ones and these that nobody has fetched.
    const goesOn =
      membership.since < Number.POSITIVE_INFINITY &&
      posts.some(({ created, id, parent }) => !parent && created >= next && this.isNewest(membership, id));
    const older = goesOn ? begunBefore(next, membership.posts) : new Set();
    const kept = membership.posts.filter(({ id }) => !ids.has(id) && (!before.has(id) || older.has(id)));
    change(membership, {
      posts: [...posts, ...kept],
      since: goesOn ? Math.min(membership.since, next) : next,
    });
    this.#newest.set(membership, ids);
  }

  async #openAll(membership: Membership, values: unknown): Promise<CommunityPost[]> {
    const known = new Map(membership.posts.map((post) => [post.id, post]));
    const posts: CommunityPost[] = [];
    for (const value of asObjects(values)) {
      await this.#pace.turn();
      const post = orNone(() => this.#opened(membership, value, known));
      if (post) posts.push(post);
    }
    this.app.zidure.communities.claims.prove(posts);
    return posts;
  }

  /** The record of a post, which is opened once. Fails for whatever isn't a post. */
  #opened(membership: Membership, value: unknown, posts?: ReadonlyMap<string, CommunityPost>): CommunityPost {
    const { claims } = this.app.zidure.communities;
    const sealed = sealedPostOf(membership.id, value);
    const { id } = sealed.post;
    const known = posts ? posts.get(id) : membership.posts.find((post) => post.id === id);
    const post = known ?? sealed.post;
    if (known) recount(known, sealed);
    if (post.text === undefined) claims.claim(post, openPost(post, sealed, membership.keys));
    return post;
  }
}

function cardIn(community: Membership | undefined, id: string): CommunityCard | undefined {
  const post = community?.posts.find((one) => one.id === id && !one.removed);
  return community && post && { community, post };
}

function postIds(community: Membership | undefined): ReadonlySet<string> {
  return new Set(community?.posts.map(({ id }) => id));
}

/** Posts from before then, with all that answers them. */
function begunBefore(time: number, posts: readonly CommunityPost[]): ReadonlySet<string> {
  const ids = new Set<string>();
  for (const { created, id, parent = "" } of posts.toSorted((one, other) => one.created - other.created))
    if (created < time || ids.has(parent)) ids.add(id);
  return ids;
}

function infoOf(id: string, value: unknown): CommunityInfo {
  return { ...CommunityInfo.fromJson(value), id };
}

function takeStanding(membership: Membership, value: unknown): void {
  const me = asObject(value) ?? {};
  change(membership, {
    role: asText(me.role) ?? membership.role,
    state: asText(me.state) ?? membership.state,
    plan: asText(me.plan) ?? membership.plan,
    until: asInteger(me.paid_until),
    lapsed: me.lapsed === true,
    refundable: me.refundable === true,
    paid: asInteger(me.paid),
  });
}

function add(membership: Membership, post: CommunityPost): void {
  if (!membership.posts.includes(post)) change(membership, { posts: [...membership.posts, post] });
}

function takeOpenKeys({ keys }: Membership, list: unknown): void {
  for (const { epoch, key } of asObjects(list)) {
    if (typeof epoch !== "number" || typeof key !== "string" || keys.has(epoch)) continue;
    const bytes = orNone(() => unb64u(key));
    if (bytes?.length === keyLength) keys.set(epoch, bytes);
  }
}
