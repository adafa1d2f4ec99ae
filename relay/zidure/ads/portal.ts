/*
 * Lets a browser book paid posts for a profile without ever holding its key. The page asks for a
 * code and gets a secret with it; the phone signs the code, and #letIn turns the digest kept under
 * it into a row of ad_sessions. From then on a page call hashes its secret, finds that row through
 * #session, and #ownerOf gives the profile as long as its conductor is still the key that let the
 * browser in. What the phone asks is checked by signatures, what the page asks by the secret
 * alone. Bookings made here begin as drafts.
 */
import { randomUUID } from "node:crypto";
import encodeQR from "qr";
import { adsOriginsOf, build } from "#build";
import { day, minute } from "#core/durations.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes, randomLetters } from "#crypto/primitives/primitives.ts";
import { portalCodes } from "#crypto/zidure/portal-codes.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { EchoText } from "#records/zidure/post-text.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { digestOf } from "../../server/digest.ts";
import type { Pieces } from "../../server/disk/sweeps.ts";
import type { Call, Calls, Fields } from "../../server/requests/calls.ts";
import type { Given } from "../../server/requests/given.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { ShortLived } from "../../server/short-lived.ts";
import type { EchoRow, PostRow } from "../shelf.ts";
import type { Zidure } from "../zidure.ts";
import { floor, wordsOf } from "./bookings.ts";
import type { Broadcasts } from "./broadcasts.ts";

/**
 * Thirty-two letters, so a code of twelve is one of 32^12, about 10^18. The digits 0, 1, 8 and 9
 * aren't among them.
 */
const codeLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
/**
 * Also the span in which #letIn counts sign-ins.
 */
const codeLife = 10 * minute;
const codesPerMinute = 20;
/** Browsers that a profile lets in while a code lives, and in all. */
const mostSignIns = 10;
const mostSessions = 30;
/**
 * Counted from the last use, not from the sign-in, so a browser in steady use stays in.
 */
const sessionLife = 30 * day;
/**
 * A limit on what can be booked too: #book takes a post only if #posts returns it, so the 101st
 * newest can't be booked.
 */
const mostPosts = 100;
const mostOpen = 50;
const bookingsPerMinute = 20;
const mostListed = 100;
/**
 * In milliseconds like the clock, while bookings are in seconds. #book divides by 1000 before it
 * compares.
 */
const longestWindow = 90 * day;
const farthestStart = 365 * day;
const largestCeiling = 100_000_000;

/**
 * A browser that was let in. key is the conductor of the profile at that time; made and last are
 * in milliseconds.
 */
interface SessionRow {
  id: string;
  echo: string;
  key: string;
  made: number;
  last: number;
}

/**
 * Where a business books, in a browser that the owner of its profile has let in. The page shows a code, and the phone signs
 * it. From then on a secret that only the page knows stands for that profile. It books and nothing else.
 */
export class Portal {
  /** By code, the digest of the secret of the page that shows it. */
  readonly #codes: ShortLived<string>;
  /** By digest, the pages that wait. */
  readonly #waiting: ShortLived<true>;

  constructor(
    private readonly zidure: Zidure,
    private readonly broadcasts: Broadcasts,
  ) {
    this.#codes = new ShortLived(zidure.relay.clock, codeLife);
    this.#waiting = new ShortLived(zidure.relay.clock, codeLife);
  }

  /** What the phone asks. */
  readonly calls: Calls = {
    "POST /api/echo/{echo}/portal": (call) => {
      const { conductor, id } = this.zidure.echo(call.part(0));
      this.zidure.tokens.expectAttune(call.headers, id);
      this.#expectOpen();
      const text = (name: string) => call.body.textOrEmpty(name);
      const code = text("code");
      const origin = text("origin");
      this.zidure.expectSigned(conductor, text("sig"), EchoPublicCrypto.portalMessage(id, code, origin));
      // Neither this refusal nor that of a wrong signature uses up the code, since it is taken
      // only in #letIn.
      if (!adsOriginsOf(build).includes(origin)) throw new Refusal(403, "forbidden");
      this.#letIn(id, conductor, code);
      return {};
    },

    "GET /api/echo/{echo}/portal/sessions": ({ parts: [id = ""], query }) => {
      // No #expectOpen here or in the call that ends sessions: an owner can see and end them also
      // while business is closed.
      const { conductor } = this.zidure.echo(id);
      this.zidure.expectSignedToday(conductor, query, (today) =>
        EchoPublicCrypto.portalSessionsMessage(id, today),
      );
      // The conditions under which #session and #ownerOf would still let a browser in, so sessions
      // of an earlier key aren't listed.
      const rows = this.zidure.store.all<SessionRow>(
        "SELECT * FROM ad_sessions WHERE echo = ? AND key = ? AND last > ? ORDER BY made DESC",
        id,
        conductor,
        this.zidure.now - sessionLife,
      );
      const seconds = (time: number) => Math.floor(time / 1000);
      return {
        sessions: rows.map(({ id, last, made }) => ({ id, made: seconds(made), last: seconds(last) })),
      };
    },

    "POST /api/echo/{echo}/portal/end": ({ body, parts: [id = ""] }) => {
      const { conductor } = this.zidure.echo(id);
      const which = body.textOrEmpty("id");
      this.zidure.expectSignedToday(conductor, body, (today) =>
        EchoPublicCrypto.portalEndMessage(id, today, which),
      );
      // The bound echo keeps the id of another profile's session from matching. With 'all',
      // sessions of earlier keys go too, as key isn't asked for.
      const sql = "DELETE FROM ad_sessions WHERE echo = ? AND (? = 'all' OR id = ?)";
      return { ended: this.zidure.store.run(sql, id, which, which).changes };
    },
  };

  /** What the page asks. Another page can't, since it doesn't know the secret. */
  readonly pageCalls: Calls = {
    "POST /api/business/code": ({ address }) => {
      this.#expectOpen();
      this.zidure.relay.rates.count(`ads code ${address}`, codesPerMinute);
      const code = randomLetters(codeLetters, 12);
      const secret = b64u(randomBytes(32));
      // Under the code lies the digest and not the secret, so the phone's call can make the
      // session without learning what the page proves itself with.
      this.#codes.set(code, pageKeyOf(secret));
      this.#waiting.set(pageKeyOf(secret), true);
      return { code: portalCodes.portalCodeShown(code), secret, picture: encodeQR(code, "svg") };
    },

    "GET /api/business": (call) => {
      this.#expectOpen();
      const digest = pageKeyOf(call);
      const session = this.#session(digest);
      // While the code waits there is no session. Once that entry is gone and there is still none,
      // #ownerOf refuses with 401, by which the page learns that it needs a new code.
      if (!session && this.#waiting.get(digest)) return { waiting: true };
      return this.#shown(this.#ownerOf(session));
    },

    "DELETE /api/business": (call) => {
      this.zidure.store.run("DELETE FROM ad_sessions WHERE digest = ?", pageKeyOf(call));
      return {};
    },

    "POST /api/business/bookings": (call) => {
      this.#expectOpen();
      const echo = this.#ownerOf(this.#session(pageKeyOf(call)));
      // Making a booking needs both checks. Ending one needs the first alone, so a business can
      // still end what runs while no new ones are taken.
      this.broadcasts.expectOpen();
      this.#book(echo, call.body);
      return this.#shown(echo);
    },

    "POST /api/business/bookings/{id}/end": (call) => {
      this.#expectOpen();
      const echo = this.#ownerOf(this.#session(pageKeyOf(call)));
      const { bookings } = this.broadcasts;
      const booking = bookings.find(call.part(0));
      // A booking that doesn't exist gives undefined here, so it gets the same answer as one of
      // another profile, and nobody learns which ids exist.
      if (booking?.echo !== echo.id || booking.status !== "live") throw new Refusal(404, "no_booking");
      bookings.end(booking, "ended", "by_business");
      return this.#shown(echo);
    },
  };

  sweep(): Pieces {
    const { now, store } = this.zidure;
    // The exact opposite of the condition in #session: a row that was last used just 30 days ago
    // is refused there and deleted here.
    const sql = "DELETE FROM ad_sessions WHERE last <= ? LIMIT ?";
    return store.inPieces((most) => store.run(sql, now - sessionLife, most).changes);
  }

  #expectOpen(): void {
    if (!this.zidure.announced.business) throw new Refusal(503, "biz_closed");
  }

  #letIn(echo: string, key: string, code: string): void {
    const { now, store } = this.zidure;
    const sql = "SELECT count(*) AS n FROM ad_sessions WHERE echo = ? AND made > ?";
    // Counted before the code is taken, so whoever is told "busy" can sign the same code later.
    // With ten sessions made in the last ten minutes, the eleventh is refused.
    const lately = store.get<{ n: number }>(sql, echo, now - codeLife)?.n ?? 0;
    if (lately >= mostSignIns) throw new Refusal(429, "busy");
    const digest = this.#codes.take(code);
    if (!digest) throw new Refusal(404, "no_code");
    this.#waiting.take(digest);
    store.run(
      "INSERT INTO ad_sessions (id, echo, key, digest, made, last) VALUES (?, ?, ?, ?, ?, ?)",
      randomUUID(),
      echo,
      key,
      digest,
      now,
      now,
    );
    // Keeps the 30 that were used last. LIMIT -1 means no limit in SQLite, and OFFSET skips those
    // that stay: of 31 rows, the one with the oldest last goes. The new row has the newest time,
    // so it isn't the one.
    store.run(
      `DELETE FROM ad_sessions WHERE id IN
        (SELECT id FROM ad_sessions WHERE echo = ? ORDER BY last DESC, made DESC LIMIT -1 OFFSET ${mostSessions})`,
      echo,
    );
  }

  #session(digest: string): SessionRow | undefined {
    const { now, store } = this.zidure;
    const session = store.get<SessionRow>(
      "SELECT * FROM ad_sessions WHERE digest = ? AND last > ?",
      digest,
      now - sessionLife,
    );
    // Written at most once a minute, so that a page that asks all the time doesn't cause a write
    // with each call. last may therefore lag by up to a minute, which is little against 30 days.
    if (session && now - session.last >= minute)
      store.run("UPDATE ad_sessions SET last = ? WHERE id = ?", now, session.id);
    return session;
  }

  /** The profile that a browser stands for. It is out as soon as the profile has another key. */
  #ownerOf(session: SessionRow | undefined): EchoRow {
    const echo = session && this.zidure.shelf.echo(session.echo);
    // Without a session both sides of the comparison are undefined and equal, so !echo has to
    // refuse that case.
    if (echo?.conductor !== session?.key || !echo) throw new Refusal(401, "signed_out");
    return echo;
  }

  #book(echo: EchoRow, given: Given): void {
    const { now, relay, store } = this.zidure;
    // Counted before anything is checked, so refused attempts count too.
    relay.rates.count(`ads ${echo.id}`, bookingsPerMinute);
    const post = given.text("post");
    const kind = given.oneOf("kind", ["topic", "tag"]);
    const typed = given.text("ctx");
    const ctx = kind === "tag" ? EchoText.normTag(typed) : EchoTopics.byCode(typed)?.code;
    if (!kind || !ctx) throw new Refusal(400, "bad_place");
    if (!this.#posts(echo).some(({ id }) => id === post)) throw new Refusal(404, "no_post");
    const starts = given.whole("from");
    const ends = given.whole("until");
    const ceiling = given.whole("ceiling");
    const seconds = now / 1000;
    // All in seconds. A start in the past will do if the end is still ahead. A window of 7,776,000
    // seconds, which is 90 days, is accepted, and one second more is refused.
    const isSound =
      starts < ends &&
      ends > seconds &&
      ends - starts <= longestWindow / 1000 &&
      starts <= seconds + farthestStart / 1000;
    if (!isSound) throw new Refusal(400, "bad_window");
    if (ceiling < floor || ceiling > largestCeiling) throw new Refusal(400, "bad_ceiling");
    const sql =
      "SELECT count(*) AS n FROM broadcasts WHERE echo = ? AND status IN ('draft', 'signed', 'live')";
    if ((store.get<{ n: number }>(sql, echo.id)?.n ?? 0) >= mostOpen) throw new Refusal(429, "too_many");
    // status isn't given, so the table makes it "draft". Credit isn't looked at here.
    store.run(
      `INSERT INTO broadcasts (id, echo, post, kind, ctx, starts, ends, ceiling)
        VALUES (@id, @echo, @post, @kind, @ctx, @starts, @ends, @ceiling)`,
      {
        id: b64u(randomBytes(16)),
        echo: echo.id,
        post,
        kind,
        ctx,
        starts,
        ends,
        ceiling,
      },
    );
  }

  /** What the owner has posted at the top of their own profile, the newest first. */
  #posts({ conductor, id }: EchoRow): PostRow[] {
    // IS NOT also holds where ref_kind is NULL, while != would drop those rows. pn limits the
    // posts to those made with the present key.
    return this.zidure.store.all(
      `SELECT * FROM posts WHERE echo = ? AND pn = ? AND parent IS NULL AND status = 'live' AND kind = 'post'
        AND ref_kind IS NOT 'resound' ORDER BY created DESC, n DESC LIMIT ${mostPosts}`,
      id,
      conductor,
    );
  }

  #shown(echo: EchoRow): Fields {
    const { bookings } = this.broadcasts;
    const { announced, now, shelf } = this.zidure;
    // Comes before credit and bookings are read, so that whatever it changes is in the same
    // answer.
    bookings.settle(now);
    return {
      handle: echo.handle,
      name: echo.title,
      verified: echo.verified === "business",
      open: announced.broadcasts,
      credit: bookings.creditOf(echo.id),
      floor,
      topics: EchoTopics.all.map(({ code, label }) => ({ code, label })),
      posts: this.#posts(echo).map((post) => ({ id: post.id, words: wordsOf(post), created: post.created })),
      bookings: bookings
        .of(echo.id, mostListed)
        .map(({ ceiling, ctx, ends, id, kind, note, post, starts, status }) => ({
          id,
          kind,
          ctx,
          status,
          note,
          ceiling,
          from: starts,
          until: ends,
          words: wordsOf(shelf.post(echo.id, post)),
        })),
    };
  }
}

/** The key by which a page is known. Its secret isn't kept. */
function pageKeyOf(from: Call | string): string {
  const secret = typeof from === "string" ? from : `${from.headers["x-velmura-business"] ?? ""}`;
  return b64u(digestOf(secret));
}
