import { day, minute } from "#core/durations.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { Pieces } from "../../server/disk/sweeps.ts";
import type { Call, Calls, Fields } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { networkOf } from "../../server/shares/lines.ts";
import { isOpened } from "../openings.ts";
import { type ShownRow, shownPosts } from "../shown.ts";
import type { Zidure } from "../zidure.ts";
import { type Booking, Bookings, floor, wordsOf } from "./bookings.ts";

const mostListed = 100;
/** When several are live in one place, each has its turn. */
const turn = 5 * minute;
/** A broadcast is stopped when one in so many of those who saw it wants no more of it. */
const dampenedShare = 10;
/** Whoever wants no more of something may have any number of tokens, so it takes several networks to stop it. */
const networksToStop = 4;

/** Posts that businesses pay for: what their owners decide on the phone, and what readers do with them. */
export class Broadcasts {
  readonly bookings: Bookings;

  constructor(private readonly zidure: Zidure) {
    this.bookings = new Bookings(zidure.shelf);
  }

  readonly calls: Calls = {
    "GET /api/echo/{echo}/broadcasts": ({ parts: [id = ""], query }) => {
      const { now, shelf } = this.zidure;
      const { conductor } = this.zidure.echo(id);
      this.zidure.expectSignedToday(conductor, query, (today) =>
        EchoPublicCrypto.broadcastListMessage(id, today),
      );
      this.bookings.settle(now);
      const listed = this.bookings.of(id, mostListed);
      return {
        floor,
        broadcasts: listed.map((booking) => shownBooking(booking, wordsOf(shelf.post(id, booking.post)))),
      };
    },

    "POST /api/echo/{echo}/broadcasts/{id}/confirm": (call) => {
      const { now, store, tokens } = this.zidure;
      const { conductor, id: echo, verified } = this.zidure.echo(call.part(0));
      tokens.expectAttune(call.headers, echo);
      this.expectOpen();
      this.bookings.settle(now);
      const booking = this.#booking(call);
      const sig = call.body.textOrEmpty("sig");
      // The terms are those that were booked, whatever the phone was shown.
      const { ceiling, ctx, ends, id, kind, post, starts } = booking;
      const terms = { ceiling, ctx, id, kind, post, from: starts, until: ends };
      this.zidure.expectSigned(conductor, sig, EchoPublicCrypto.broadcastMessage(echo, terms));
      // The answer was lost, and it is sent again.
      if (booking.status === "signed") return {};
      if (booking.status !== "draft") throw new Refusal(404, "no_booking");
      if (verified !== "business") throw new Refusal(403, "not_verified");
      store.run("UPDATE broadcasts SET status = 'signed', sig = ? WHERE n = ?", sig, booking.n);
      return {};
    },

    "POST /api/echo/{echo}/broadcasts/{id}/discard": ({ body, parts: [echo = "", id = ""] }) => {
      const { conductor } = this.zidure.echo(echo);
      this.zidure.expectSignedToday(conductor, body, (today) =>
        EchoPublicCrypto.broadcastDiscardMessage(echo, today, id),
      );
      const { changes } = this.zidure.store.run(
        "DELETE FROM broadcasts WHERE echo = ? AND id = ? AND status IN ('draft', 'signed')",
        echo,
        id,
      );
      return { discarded: changes > 0 };
    },

    "POST /api/echo/{echo}/broadcasts/{id}/seen": (call) => {
      const { ceiling, id, n, reach } = this.#count(call, "seen");
      this.zidure.store.run("UPDATE broadcasts SET reach = ? WHERE n = ?", reach, n);
      if (reach >= ceiling) this.bookings.end({ id }, "ended", "ceiling");
      return {};
    },

    "POST /api/echo/{echo}/broadcasts/{id}/tap": (call) => {
      const { n, taps } = this.#count(call, "tap");
      this.zidure.store.run("UPDATE broadcasts SET taps = ? WHERE n = ?", taps, n);
      return {};
    },

    "POST /api/echo/{echo}/broadcasts/{id}/dampen": (call) => {
      const { marks, now, relay, store } = this.zidure;
      const { booking, tok, token } = this.#marked(call);
      const { ends, id, n, reach } = booking;
      const what = `dampen ${n}`;
      const enough = Math.max(relay.limits.dampensToStop, reach / dampenedShare);
      const most = enough / networksToStop;
      if (!marks.once(token, what, tok)) return {};
      if (!relay.shares.allows(what, networkOf(call.address), most, ends * 1000 - now)) return {};
      store.run("INSERT OR IGNORE INTO dampens (broadcast, vote) VALUES (?, ?)", n, tok);
      const sql = "SELECT count(*) AS count FROM dampens WHERE broadcast = ?";
      const count = store.get<{ count: number }>(sql, n)?.count ?? 0;
      if (count >= enough) this.bookings.end({ id }, "stopped", "by_audience");
      return {};
    },

    "DELETE /api/echo/{echo}/broadcasts/{id}/dampen": (call) => {
      const { booking, tok } = this.#marked(call);
      this.zidure.store.run("DELETE FROM dampens WHERE broadcast = ? AND vote = ?", booking.n, tok);
      return {};
    },
  };

  expectOpen(): void {
    if (!this.zidure.announced.broadcasts) throw new Refusal(503, "biz_closed");
  }

  /** What is live for a topic, or for this hashtag: one, the same for everybody who asks now. */
  live(tag?: string): Fields | null {
    const { now, shown, store } = this.zidure;
    if (!isOpened(store, "broadcasts") || !isOpened(store, "ads")) return null;
    const seconds = Math.floor(now / 1000);
    const found = store.all<Booking & { row: number }>(
      `SELECT b.*, p.n AS row FROM broadcasts b JOIN echoes e ON e.id = b.echo AND e.verified = 'business'
        JOIN posts p ON p.echo = b.echo AND p.id = b.post AND p.status = 'live'
        WHERE b.status = 'live' AND b.kind = ? AND b.ctx = coalesce(?, b.ctx) AND b.starts <= ? AND b.ends > ?
        ORDER BY b.n`,
      tag === undefined ? "topic" : "tag",
      tag ?? null,
      seconds,
      seconds,
    );
    const booking = found[Math.floor(now / turn) % found.length];
    const post = booking && store.get<ShownRow>(`${shownPosts} WHERE p.n = ?`, booking.row);
    const card = post && shown.card(post);
    if (!card) return null;
    const { ctx, echo, ends, id, kind } = booking;
    const { handle, title } = this.zidure.echo(echo);
    return { ...card, broadcast: { id, by: title.trim() || handle, until: ends, kind, ctx } };
  }

  sweep(): Pieces {
    return this.bookings.sweep(this.zidure.now);
  }

  #booking(call: Call): Booking {
    const booking = this.bookings.find(call.part(1));
    if (booking?.echo !== call.part(0)) throw new Refusal(404, "no_booking");
    return booking;
  }

  /** A live one, and the mark that somebody makes on it. */
  #marked(call: Call): { booking: Booking; tok: string; token: string } {
    const { now, tokens } = this.zidure;
    const token = tokens.expectAttune(call.headers, this.zidure.echo(call.part(0)).id);
    const booking = this.#booking(call);
    const { ends, starts, status } = booking;
    const seconds = now / 1000;
    if (status !== "live" || seconds < starts || seconds >= ends) throw new Refusal(404, "no_booking");
    return { booking, tok: call.body.text("tok"), token };
  }

  /** The booking with one more of what is counted, unless that counted already. */
  #count(call: Call, kind: "seen" | "tap"): Booking {
    const { marks, relay } = this.zidure;
    const { booking, tok, token } = this.#marked(call);
    const what = `broadcast ${kind} ${booking.n}`;
    // The mark is another one each day, so it is enough to remember it for as long as the token.
    const isNew =
      marks.once(token, what, tok) &&
      marks.once(tok, what, "") &&
      relay.shares.allows(what, networkOf(call.address), relay.limits.broadcastMarksPerNetwork, day);
    const reach = Number(isNew && kind === "seen");
    const taps = Number(isNew && kind === "tap");
    return { ...booking, reach: booking.reach + reach, taps: booking.taps + taps };
  }
}

/** A booking as its owner's phone reads it. */
function shownBooking(booking: Booking, words: string): Fields {
  const { ceiling, ctx, ends, id, kind, note, post, reach, refunded, starts, status } = booking;
  return {
    id,
    post,
    kind,
    ctx,
    status,
    from: starts,
    until: ends,
    ceiling,
    words,
    refunded,
    ...(note && { note }),
    ...(reach >= floor && { reach }),
  };
}
