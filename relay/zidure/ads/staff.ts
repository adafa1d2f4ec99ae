/*
 * Carries out the commands about paid posts for whoever runs the relay. Each opens the folder
 * through onShelf, works on the bookings there, and returns text for a terminal; a wrong handle,
 * id or state is answered with a sentence too. approve, refuse and stop share decided, which looks
 * the booking up and hands it to them.
 */
import { readInteger } from "#core/json.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { harmless, quoted } from "../../server/printed.ts";
import { iso } from "../../server/times.ts";
import type { Shelf } from "../shelf.ts";
import { onShelf } from "../staff.ts";
import { type Booking, Bookings, wordsOf } from "./bookings.ts";

/** What whoever runs the relay decides about Zidure Ads. It works on the file itself, as the rest of their commands do. */
export const adsStaff = { list, grant, approve, refuse, stop };

/**
 * By the problem that bookings.approve names. refuse uses the first one too.
 */
const whyNot = {
  waiting: "That booking doesn't wait to be approved.",
  unverified: "That profile isn't verified as a business.",
  credit: "That profile has too little credit for it.",
};

/** Bookings that wait to be read or run, and the credit of businesses. */
async function list(folder: string): Promise<string[]> {
  return await onShelf(folder, (shelf) => {
    const found = (status: string) =>
      shelf.store.all<Booking>("SELECT * FROM broadcasts WHERE status = ? ORDER BY n", status);
    const waiting = found("signed");
    const live = found("live");
    const credits = shelf.store.all<{ handle: string; credit: number }>(
      "SELECT handle, credit FROM ad_credits JOIN echoes ON id = echo ORDER BY handle",
    );
    // harmless goes over the finished lines, so that handles and posts, which others wrote, pass
    // through it as well.
    return [
      `== ${waiting.length} bookings wait to be read ==`,
      ...waiting.flatMap((booking) => linesOf(shelf, booking)),
      "",
      `== ${live.length} bookings are approved ==`,
      ...live.flatMap((booking) => linesOf(shelf, booking)),
      "",
      "== Credit ==",
      ...credits.map(({ credit, handle }) => `${handle}: ${credit}`),
    ].map(harmless);
  });
}

async function grant(folder: string, handle: string, credit: string): Promise<string> {
  return await onShelf(folder, (shelf) => {
    const echo = shelf.echoNamed(handle);
    const by = readInteger(credit);
    if (!echo) return `There is no profile called ${handle}.`;
    // Refuses 0 together with whatever couldn't be read as a number.
    if (!by) return "--credit takes a whole number of devices.";
    const bookings = new Bookings(shelf);
    const isDone = bookings.changeCredit(echo.id, by);
    // The credit is read after the attempt and shown in both cases. If a change fails at 500, the
    // answer is "That can't be done." and that there is credit for 500 devices.
    return `${isDone ? "" : "That can't be done. "}${handle} has credit for ${bookings.creditOf(echo.id)} devices.`;
  });
}

async function approve(folder: string, id: string): Promise<string> {
  return await decided(folder, id, (bookings, booking) => {
    const problem = bookings.approve(booking);
    return problem ? whyNot[problem] : "The booking is approved.";
  });
}

async function refuse(folder: string, id: string, note: string): Promise<string> {
  return await decided(folder, id, (bookings, booking) => {
    // Checked here because a draft, or a booking that is already decided, would otherwise be ended
    // as well.
    if (booking.status !== "signed") return whyNot.waiting;
    bookings.end(booking, "refused", note);
    return "The booking is refused.";
  });
}

async function stop(folder: string, id: string): Promise<string> {
  return await decided(folder, id, (bookings, booking) => {
    if (booking.status !== "live") return "That booking isn't running.";
    // The note tells this end from "by_business", which the portal writes when the owner ends a
    // booking.
    bookings.end(booking, "stopped", "by_velmura");
    return "The booking is stopped.";
  });
}

/**
 * decide runs only with a booking that was found, so the three commands needn't think of a wrong
 * id.
 */
async function decided(
  folder: string,
  id: string,
  decide: (bookings: Bookings, booking: Booking) => string,
): Promise<string> {
  return await onShelf(folder, (shelf) => {
    const bookings = new Bookings(shelf);
    const booking = bookings.find(id);
    return booking ? decide(bookings, booking) : "There is no such booking.";
  });
}

function linesOf(shelf: Shelf, booking: Booking): string[] {
  const { ceiling, ctx, echo, ends, id, kind, post, reach, starts, taps } = booking;
  // A topic that is no longer known is shown by its bare code.
  const place = kind === "tag" ? `~${ctx}` : (EchoTopics.byCode(ctx)?.label ?? ctx);
  const credit = new Bookings(shelf).creditOf(echo);
  return [
    "",
    `Booking ${id} · ${shelf.echo(echo)?.handle}/${post}`,
    `  on ${place}, ${iso(starts * 1000)} to ${iso(ends * 1000)}`,
    `  for ${ceiling} devices, of which it has reached ${reach}; ${taps} opened it. Credit left: ${credit}`,
    ...quoted(wordsOf(shelf.post(echo, post))),
  ];
}
