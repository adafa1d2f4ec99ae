import type { Message } from "#records/message.ts";

/** How long the relay keeps what nobody fetches, in milliseconds: 30 days. */
export const retentionWindow = 720 * 3_600_000;

/** The user's own message never arrived, and the relay has forgotten it by now. */
export function isExpired({ mine, deleted, status, ts }: Message, now: number): boolean {
  return mine && !deleted && status === "sent" && now - ts >= retentionWindow;
}
