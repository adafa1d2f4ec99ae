import { day } from "#core/durations.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";

/** How long a relay keeps what nobody fetches, in milliseconds: 30 days. Devices count on it: after that, they ask for what they lack. */
export const retentionWindow = 30 * day;

/** The user's own message never arrived, and the relay has forgotten it by now. What is in a notebook was never there. */
export function isExpired(
  { contact, group }: Pick<Conversation, "contact" | "group">,
  { mine, deleted, status, ts }: Message,
  now: number,
): boolean {
  const hasOtherEnd = group !== undefined || !!contact.accountId;
  return hasOtherEnd && mine && !deleted && status === "sent" && now - ts >= retentionWindow;
}
