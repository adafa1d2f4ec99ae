import { asObject } from "#core/json.ts";
import { type Json, type Message, unsaid } from "#records/message.ts";
import { kindOf } from "../../kinds/message-kinds.ts";

/**
 * The body of a stored message, for the first time or again; nothing when it can't be sent. One that has left before says how long `ago` it was
 * written: its reader may have blocked the user then.
 */
export function messageBody(message: Message, sender: Json, now: number, extras?: Json): Json | undefined {
  const { sentAt = message.ts, status, timerSetAt } = message;
  const content = kindOf(message).write?.(message, { sender, ttl: ttlLeft(message, now), now, extras });
  if (!content) return undefined;
  const body = { ...content, tts: timerSetAt === unsaid ? undefined : timerSetAt };
  return status === "sending" ? body : { ...body, ago: Math.max(0, now - sentAt) };
}

/**
 * The body of the copy that the user's other devices get. They learn under a key of its own until when a place is live: earlier versions would
 * offer to stop a share there, and not tell the device that goes on with it.
 */
export function copyBody(message: Message, now: number, extras?: Json): Json | undefined {
  const body = messageBody(message, {}, now, extras);
  const place = asObject(body?.loc);
  return place ? { ...body, loc: { ...place, live: undefined, until: place.live } } : body;
}

/** Seconds: all of them until it has left. What is over already, and not yet gone, stays for the shortest time and not for ever. */
function ttlLeft({ expiresAt }: Message, now: number): number {
  const left = expiresAt < 0 ? -expiresAt : expiresAt - now;
  return expiresAt === 0 ? 0 : Math.max(1, Math.ceil(left / 1000));
}
