/*
 * Puts a call into words: its bucket, its outcome, its length and its time. `bucketOf` decides
 * first, and the outcome labels build on its answer, so an icon or filter and the text beside it
 * agree.
 */
import { type CallLogEntry, missed } from "#records/conversation.ts";
import type { Lang } from "#ui/language/lang.ts";
import { calendarDays, plainClock, plainWhen } from "#ui/language/time-labels.ts";

type Outcome = Pick<CallLogEntry, "connected" | "incoming" | "reason">;

/** Each call is in exactly one. */
export type Bucket = "incoming" | "outgoing" | "missed" | "cancelled";

/**
 * The missed test must come first, since an incoming call that was missed would otherwise count as
 * plain incoming.
 */
export function bucketOf(call: Outcome): Bucket {
  if (missed(call)) return "missed";
  if (call.incoming) return "incoming";
  return call.connected ? "outgoing" : "cancelled";
}

/**
 * Read for cancelled calls only; a reason that is not listed here, such as "hangup", reads
 * "Cancelled".
 */
const whyNotConnected = new Map([
  ["declined", "Declined"],
  ["busy", "Busy"],
  ["noAnswer", "No answer"],
  ["failed", "Didn't connect"],
]);

/** How a call went, in a word. */
export function outcomeLabel(call: Outcome): string {
  switch (bucketOf(call)) {
    case "missed":
      return call.reason === "declined" ? "Declined" : "Missed";
    case "incoming":
      return call.reason === "answeredElsewhere" ? "Answered on another device" : "Incoming";
    case "outgoing":
      return "Outgoing";
    case "cancelled":
      return whyNotConnected.get(call.reason) ?? "Cancelled";
  }
}

export function durationOrOutcome(call: Outcome & { duration: number }, lang: Lang): string {
  return call.connected ? callDurationLabel(call.duration) : lang.tx(outcomeLabel(call));
}

/** "1m 15s", "5s" */
function callDurationLabel(seconds: number): string {
  // A negative length counts as zero. There is no step for hours: 75 gives "1m 15s" and 3600 gives
  // "60m 0s".
  const whole = Math.max(0, seconds);
  return whole >= 60 ? `${Math.trunc(whole / 60)}m ${whole % 60}s` : `${whole}s`;
}

export function callAttachmentsLabel(count: number): string {
  return count === 1 ? "1 attachment" : `${count} attachments`;
}

/** "09:05", "Yesterday 23:59", "3/7/2025 09:05" */
export function callWhen(ts: number, now: number, lang: Lang): string {
  const days = calendarDays(ts, now);
  if (days === 0) return plainClock(ts);
  return days === 1 ? `${lang.tx("Yesterday")} ${plainClock(ts)}` : plainWhen(ts);
}
