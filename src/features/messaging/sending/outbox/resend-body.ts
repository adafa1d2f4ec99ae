import type { Json, Message } from "#records/message.ts";
import { kindOf } from "../../kinds/message-kinds.ts";

/** The body of a stored message; nothing when it can't be sent again. */
export function resendBody(message: Message, sender: Json, now: number, extras?: Json): Json | undefined {
  return kindOf(message).write?.(message, { sender, ttl: ttlLeft(message, now), now, extras });
}

/** Seconds: all of them until it has left. What is over already, and not yet gone, stays for the shortest time and not for ever. */
function ttlLeft({ expiresAt }: Message, now: number): number {
  const left = expiresAt < 0 ? -expiresAt : expiresAt - now;
  return expiresAt === 0 ? 0 : Math.max(1, Math.ceil(left / 1000));
}
