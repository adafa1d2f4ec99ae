import { day } from "#core/durations.ts";
import type { Pieces } from "../../server/disk/sweeps.ts";
import type { Shelf } from "../shelf.ts";

/** What a business has booked, and how far it has come. */
export interface Booking {
  n: number;
  id: string;
  echo: string;
  post: string;
  kind: string;
  ctx: string;
  starts: number;
  ends: number;
  ceiling: number;
  status: string;
  note: string;
  sig: string;
  reach: number;
  taps: number;
  refunded: number;
}

/** Below so many devices nobody is told how many there were, since a few could be known by name. */
export const floor = 10;
const overLasts = 90 * day;
/** So that no sum can ever grow beyond whole numbers. */
const mostCredit = 1_000_000_000_000;

/**
 * The credit of businesses and what it is spent on. Approving a booking takes as much as it may cost, and its end gives back
 * what it didn't. Each change belongs into a transaction.
 */
export class Bookings {
  constructor(private readonly shelf: Shelf) {}

  find(id: string): Booking | undefined {
    return this.shelf.store.get("SELECT * FROM broadcasts WHERE id = ?", id);
  }

  /** The newest first. Those that aren't over are always among them, or nobody could end them. */
  of(echo: string, most: number): Booking[] {
    return this.shelf.store.all(
      `SELECT * FROM (SELECT * FROM broadcasts WHERE echo = ?
        ORDER BY status IN ('draft', 'signed', 'live') DESC, n DESC LIMIT ?) ORDER BY n DESC`,
      echo,
      most,
    );
  }

  creditOf(echo: string): number {
    const sql = "SELECT credit FROM ad_credits WHERE echo = ?";
    return this.shelf.store.get<{ credit: number }>(sql, echo)?.credit ?? 0;
  }

  /** False when that would leave less than nothing, or more than anybody can need. */
  changeCredit(echo: string, by: number): boolean {
    const credit = this.creditOf(echo) + by;
    if (!Number.isSafeInteger(by) || credit < 0 || credit > mostCredit) return false;
    this.shelf.store.run("INSERT OR REPLACE INTO ad_credits (echo, credit) VALUES (?, ?)", echo, credit);
    return true;
  }

  /** Lets a booking run that its owner has signed. Gives why it can't, if it can't. */
  approve({ ceiling, echo, n, status }: Booking): "waiting" | "unverified" | "credit" | undefined {
    if (status !== "signed") return "waiting";
    if (this.shelf.echo(echo)?.verified !== "business") return "unverified";
    if (!this.changeCredit(echo, -ceiling)) return "credit";
    this.shelf.store.run("UPDATE broadcasts SET status = 'live' WHERE n = ?", n);
    return undefined;
  }

  /** Does nothing to one that is over already, so that credit is never given back twice. */
  end({ id }: Pick<Booking, "id">, status: "ended" | "stopped" | "refused", note: string): void {
    const { store } = this.shelf;
    const booking = this.find(id);
    if (!booking || !["draft", "signed", "live"].includes(booking.status)) return;
    const { ceiling, echo, n, reach } = booking;
    // What is given back would tell how many there were, so that very few cost nothing.
    const cost = reach < floor ? 0 : Math.min(reach, ceiling);
    const refunded = booking.status === "live" ? ceiling - cost : 0;
    if (refunded > 0) store.run("UPDATE ad_credits SET credit = credit + ? WHERE echo = ?", refunded, echo);
    store.run(
      "UPDATE broadcasts SET status = ?, note = ?, refunded = ? WHERE n = ?",
      status,
      note,
      refunded,
      n,
    );
    store.run("DELETE FROM dampens WHERE broadcast = ?", n);
  }

  /** Ends those whose time is over, and those that have lost what they were made of. */
  settle(now: number): void {
    const over = this.shelf.store.all<{ id: string; isLate: number }>(
      `SELECT b.id, b.ends <= ? AS isLate FROM broadcasts b JOIN echoes e ON e.id = b.echo
        LEFT JOIN posts p ON p.echo = b.echo AND p.id = b.post
        WHERE b.status IN ('draft', 'signed', 'live')
          AND (isLate OR p.status IS NOT 'live' OR (b.status = 'live' AND e.verified IS NOT 'business'))`,
      Math.floor(now / 1000),
    );
    for (const { id, isLate } of over) this.end({ id }, "ended", isLate ? "window" : "gone");
  }

  /** Forgets what has been over for long. */
  *sweep(now: number): Pieces {
    const { store } = this.shelf;
    store.whole(() => this.settle(now));
    const sql =
      "DELETE FROM broadcasts WHERE ends <= ? AND status NOT IN ('draft', 'signed', 'live') LIMIT ?";
    const before = Math.floor((now - overLasts) / 1000);
    yield* store.inPieces((most) => store.run(sql, before, most).changes);
  }
}

/** What people recognise a post by. */
export function wordsOf(post: { title: string; body: string } | undefined): string {
  const words = [post?.title, post?.body].filter(Boolean).join("\n");
  // No character is cut in two.
  return words.slice(0, 280).replace(/[\ud800-\udbff]$/, "");
}
