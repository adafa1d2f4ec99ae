import type { IncomingMessage } from "node:http";
import { join } from "node:path";
import { day, hour } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Relay } from "../relay.ts";
import { Files } from "../server/disk/files.ts";
import { Store } from "../server/disk/store.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls } from "../server/requests/calls.ts";
import { Given } from "../server/requests/given.ts";
import type { Room } from "../server/requests/http.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { Broadcasts } from "./ads/broadcasts.ts";
import { Portal } from "./ads/portal.ts";
import { AnonymousTokens } from "./anonymous-tokens.ts";
import { alsoOfCommunities, Communities } from "./communities/communities.ts";
import { Feeds } from "./feeds.ts";
import { Flashes } from "./flashes.ts";
import { Follows } from "./follows.ts";
import { isKey } from "./ids.ts";
import { Inbox } from "./inbox.ts";
import { Marks } from "./marks.ts";
import { Moderation } from "./moderation.ts";
import { isOpened } from "./openings.ts";
import { Posts } from "./posts.ts";
import { Members } from "./profiles/members.ts";
import { Profiles } from "./profiles/profiles.ts";
import { Successions } from "./profiles/successions.ts";
import { Verifications } from "./profiles/verifications.ts";
import { type EchoRow, Shelf } from "./shelf.ts";
import { Shown } from "./shown.ts";
import { zidureFile, zidureSteps } from "./tables.ts";
import { Uploads } from "./uploads.ts";
import { Coins } from "./wallet/coins.ts";
import { Wallets } from "./wallet/wallets.ts";

const noticesLast = 90 * day;
/** 64 bytes, as they travel. */
const signatureLength = 86;

/** A base class, so that the store is there before the groups of calls are built. */
class ZidureBase {
  readonly store: Store;
  readonly shelf: Shelf;
  /** What people post besides words. */
  readonly files: Files;

  constructor(
    readonly relay: Relay,
    readonly folder: string,
    /** Whoever runs the relay may close the public side. */
    public open: boolean,
  ) {
    this.store = new Store(folder, zidureSteps, zidureFile);
    this.shelf = new Shelf(this.store);
    this.files = new Files(this.store, "media", join(folder, "media"));
  }
}

/**
 * The public side: profiles, posts and what people do with them. Requests are signed by keys that belong to no account,
 * and let in by tokens that nobody can trace to one.
 */
export class Zidure extends ZidureBase {
  readonly tokens = new AnonymousTokens(this.relay);
  readonly coins = new Coins(this.store, this.relay);
  readonly uploads = new Uploads(this);
  readonly successions = new Successions(this);
  readonly marks = new Marks(this);
  readonly inbox = new Inbox(this);

  readonly broadcasts = new Broadcasts(this);
  readonly portal = new Portal(this, this.broadcasts);
  readonly communities = new Communities(this);

  readonly calls: Calls = this.#guarded([
    this.tokens.calls,
    // A handle or a hashtag may be called like a call, so what begins with a fixed word comes first.
    this.communities.finding,
    new Feeds(this).calls,
    new Flashes(this).calls,
    new Profiles(this).calls,
    new Posts(this).calls,
    new Moderation(this).calls,
    this.marks.calls,
    new Follows(this).calls,
    new Members(this).calls,
    this.inbox.calls,
    new Verifications(this).calls,
    this.successions.calls,
    this.uploads.calls,
    this.broadcasts.calls,
    this.portal.calls,
    this.portal.pageCalls,
    new Wallets(this).calls,
  ]);

  /** What devices are told when they join. */
  get announced() {
    const { open, store } = this;
    const business = open && isOpened(store, "ads");
    return {
      public: open ? "on" : "off",
      open,
      business,
      broadcasts: business && isOpened(store, "broadcasts"),
    };
  }

  get now(): number {
    return this.relay.clock.now();
  }

  get shown(): Shown {
    return new Shown(this.shelf, this.now, (id) => this.communities.describe(id));
  }

  /** What an upload may bring. Its token has to hold before any of it is read. */
  admit(method: string, path: string, request: IncomingMessage): Room | undefined {
    const [, echo = "", kind = ""] =
      /^\/api\/echo\/([^/]+)\/(media|audio|video|sealed_media)$/.exec(path) ?? [];
    if (method !== "POST" || !kind) return undefined;
    this.#expectOpen();
    this.tokens.expectAttune(request.headers, orNone(() => decodeURIComponent(echo)) ?? "");
    const most = this.uploads.largest(kind);
    const { disk } = this.relay;
    const end = disk.begin(request, most);
    const filesIn = (call: Call) => this.uploads.filesIn(kind, call);
    return { most, refusal: "too_big", upload: { files: this.files, filesIn, end } };
  }

  echo(id: string): EchoRow {
    const echo = this.shelf.echo(id);
    if (echo) return echo;
    const isEnded = this.store.get("SELECT 1 FROM ended_profiles WHERE id = ?", id) !== undefined;
    throw new Refusal(404, isEnded ? "gone" : "no_echo");
  }

  /** The profile with this id, which must be an @handle. */
  voice(id: string): EchoRow {
    const echo = this.echo(id);
    if (echo.kind !== "voice") throw new Refusal(400, "not_voice");
    return echo;
  }

  /** For what holds for a day: the body or the query has that day and the key's signature, and clocks may differ. */
  expectSignedToday(key: string, from: Given | URLSearchParams, statement: (today: string) => string): void {
    const { now } = this;
    const text = (name: string) => (from instanceof Given ? from.textOrEmpty(name) : (from.get(name) ?? ""));
    const today = text("day");
    if (![now, now - day, now + day].some((at) => EchoPublicCrypto.utcDay(at) === today))
      throw new Refusal(400, "stale");
    this.expectSigned(key, text("sig"), statement(today));
  }

  expectSigned(key: string, signature: string, statement: string): void {
    // Key and signature are kept, and any padding would count as part of them: it could be a megabyte, or make a banned key another one.
    const isWhole = signature.length === signatureLength && isKey(key);
    if (!isWhole || !EchoPublicCrypto.signedBy(key, signature, statement))
      throw new Refusal(403, "forbidden");
  }

  /** Keys cost nothing, so whoever posts much is known by the token, for a minute. */
  limitWrites(token: string): void {
    const { limits, rates } = this.relay;
    rates.count(`public ${token}`, limits.publicWritesPerMinute);
  }

  /** What one line brings to an echo in a day. Its owner has to go through all of it. */
  limitLine(what: "joins" | "posts" | "requests", echo: string, { address }: Call): void {
    const { limits, shares } = this.relay;
    const most = {
      joins: limits.communityJoinsPerLine,
      posts: limits.publicPostsPerLine,
      requests: limits.publicRequestsPerDay,
    }[what];
    shares.expect(`${what} ${echo}`, address, most, day);
  }

  /** How much an echo takes from others than its staff in a day, and one key may post in an hour. */
  limitPosts(echo: string, pn: string, { isStaff }: { isStaff: boolean }): void {
    const { now, store } = this;
    const { publicPostsPerDay, publicPostsPerHour } = this.relay.limits;
    const count = (where: string, key: string, since: number) =>
      store.get<{ n: number }>(
        `SELECT count(*) AS n FROM posts WHERE ${where} = ? AND created > ?`,
        key,
        since,
      )?.n ?? 0;
    if (!isStaff && count("echo", echo, now - day) >= publicPostsPerDay) throw new Refusal(429, "ceiling");
    if (count("pn", pn, now - hour) >= publicPostsPerHour) throw new Refusal(429, "rate_limited");
  }

  /** The proof that comes in a body, or as JSON in a field or header. */
  expectWork(proof: Given | string | undefined): void {
    const read = (text: string) => orNone(() => new Given(JSON.parse(text)));
    this.relay.work.expect(typeof proof === "string" ? read(proof) : proof, "pow");
  }

  *sweep(): Pieces {
    const { now, shelf, store } = this;
    store.whole(() => this.successions.settle());
    yield* store.inPieces((most) => shelf.endFlashes(now, most));
    while (store.whole(() => shelf.forgetEnded())) yield false;
    for (const group of [this.uploads, this.marks, this.broadcasts, this.portal, this.inbox])
      yield* group.sweep();
    const sql = "DELETE FROM notices WHERE at <= ? LIMIT ?";
    yield* store.inPieces((most) => store.run(sql, now - noticesLast, most).changes);
    this.files.clear();
  }

  #expectOpen(): void {
    if (!this.open) throw new Refusal(503, "echoes_closed");
  }

  /** Each call is done as a whole or not at all, so whatever is refused leaves nothing behind. */
  #guarded(groups: readonly Calls[]): Calls {
    const usual: Calls = Object.fromEntries(groups.flatMap(Object.entries));
    const guard = (route: string) => (call: Call) => {
      this.#expectOpen();
      const answer = this.store.whole(() => {
        this.successions.settle();
        const run = this.#isOfCommunity(route, call) ? this.#ofCommunities(route, usual) : usual[route];
        if (!run) throw new Refusal(404, "no_echo");
        return run(call);
      });
      // Media go at once with their post.
      if (!route.startsWith("GET ")) this.files.clear();
      return answer;
    };
    const routes = Object.keys({ ...usual, ...this.communities.calls });
    return Object.fromEntries(routes.map((route) => [route, guard(route)]));
  }

  #isOfCommunity(route: string, call: Call): boolean {
    return route.includes(" /api/echo/{echo}") && this.shelf.echo(call.part(0))?.kind === "community";
  }

  #ofCommunities(route: string, usual: Calls): Calls[string] | undefined {
    return this.communities.calls[route] ?? (alsoOfCommunities.has(route) ? usual[route] : undefined);
  }
}
