import { minute } from "#core/durations.ts";
import type { Message } from "./message.ts";

/** What the messages of a chat go by: when their author sent them, or when they arrived here. */
export const messageOrders = ["sent", "received"] as const;
export type MessageOrder = (typeof messageOrders)[number];

type Timed = Pick<Message, "id" | "ts" | "sentAt">;

export function keyOf({ sentAt, ts }: Omit<Timed, "id">, order: MessageOrder): number {
  return order === "sent" ? (sentAt ?? ts) : ts;
}

export function compareMessages(a: Timed, b: Timed, order: MessageOrder): number {
  return keyOf(a, order) - keyOf(b, order) || (a.id < b.id ? -1 : Number(a.id > b.id));
}

/** Where a message goes in a list that is in this order. */
export function insertIndex(list: readonly Timed[], message: Timed, order: MessageOrder): number {
  const last = list.at(-1);
  if (!last || compareMessages(last, message, order) <= 0) return list.length;
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (compareMessages(list[middle] as Timed, message, order) <= 0) low = middle + 1;
    else high = middle;
  }
  return low;
}

const year2020 = 1_577_836_800_000;

/** How much later than the relay took it a message may claim to have been sent. */
const leeway = 2 * minute;

/** When a received message counts as sent: what its author claims, but neither in the future nor from before 2020. */
export function clampSentAt(now: number, relayAt: number | undefined, claimed: unknown): number | undefined {
  const believable = typeof claimed === "number" && claimed >= year2020;
  const sentAt = believable ? Math.trunc(claimed) : relayAt;
  return sentAt === undefined ? undefined : Math.min(sentAt, now, (relayAt ?? now) + leeway);
}
