import { day } from "#core/durations.ts";
import type { Message } from "#records/message.ts";

/** After a long absence there may be more to tell than an envelope holds. */
export const mostReceipts = 1000;
export const owedFor = day;
const mostAtOnce = 50;

/** The wire ids of what has come since then, by what its senders should know; the newest ones if there are many. */
export function owedReceipts(
  messages: readonly Message[],
  since: number,
): { delivered: string[]; read: string[] } {
  const owed = { delivered: [] as string[], read: [] as string[] };
  for (const { mine, deleted, wireId, ts, readReceiptSent } of messages) {
    if (mine || deleted || !wireId || ts <= since) continue;
    owed[readReceiptSent ? "read" : "delivered"].push(wireId);
  }
  return { delivered: owed.delivered.slice(-mostAtOnce), read: owed.read.slice(-mostAtOnce) };
}
