/*
 * Turns the call log into CSV text and hands it to the user as a file named after the local date.
 * Only the name is quoted, since the other cells are times, fixed words and numbers without a
 * comma.
 */
import { minute } from "#core/durations.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { handOver } from "#features/media/saving/media-actions.ts";
import { type CallLogEntry, missed } from "#records/conversation.ts";
import type { Place } from "#ui/over/place.ts";

/** Hands the whole log to the user as a table, whatever the tab's filter shows. */
export async function exportCallLog(here: Place): Promise<void> {
  const { calls, clock } = here.app;
  const name = `velmura-call-log-${localTime(clock.now()).slice(0, 10)}.csv`;
  const bytes = utf8(callLogCsv(calls.log.entries, (peer) => calls.log.nameOf(peer)));
  await handOver(here, [{ name, type: "text/csv", bytes }]);
}

/** Despite its name, the column "ended_at" has the time when the call began. */
export function callLogCsv(entries: readonly CallLogEntry[], nameOf: (peer: string) => string): string {
  const lines = entries.map((call) => [
    localTime(call.ts),
    quoted(nameOf(call.peer)),
    call.incoming ? "incoming" : "outgoing",
    outcomeOf(call),
    call.video ? "yes" : "no",
    call.duration,
  ]);
  return [
    "ended_at,handle,direction,outcome,video,duration_seconds",
    ...lines.map((cells) => cells.join(",")),
    "",
  ].join("\n");
}

function outcomeOf(call: CallLogEntry): string {
  // This comes first, so that a declined call which counts as missed keeps its own word.
  if (missed(call)) return call.reason === "declined" ? "declined" : "missed";
  return call.connected ? "connected" : "cancelled";
}

/**
 * Quotes inside are doubled, as CSV wants it: Al "Bo" becomes "Al ""Bo""".
 */
export function quoted(text: string): string {
  return `"${text.replaceAll('"', '""')}"`;
}

/** "2025-07-03T09:05:07.000" */
export function localTime(time: number): string {
  // Two hours east of UTC the offset is -120 minutes, so subtracting it adds two hours, and the
  // UTC digits read as local time. The slice takes off the "Z", which would be wrong then.
  const offset = new Date(time).getTimezoneOffset() * minute;
  return new Date(time - offset).toISOString().slice(0, -1);
}
