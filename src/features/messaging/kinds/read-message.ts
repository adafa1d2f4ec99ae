import * as v from "valibot";
import {
  type Json,
  type MediaKind,
  type Message,
  permsFromWire,
  unsaid,
  withChatTimer,
} from "#records/message.ts";
import type { Reading } from "./kind.ts";
import { messageKinds } from "./message-kinds.ts";
import { cutTo, maybe, seconds, time, wireId } from "./wire-fields.ts";

/** A message as its body has it. Whoever places it adds its id, its side and its times. */
export interface ReadMessage {
  readonly fields: Partial<Message> & Pick<Message, "mediaKind" | "perms" | "text">;
  /** Seconds until it disappears; 0 for one that stays. */
  readonly ttl: number;
  readonly poster: Uint8Array | undefined;
  readonly notice: Reading["notice"];
}

/** What a body of any kind may have. */
const common = v.object({
  mid: maybe(wireId),
  reply: maybe(cutTo(4096)),
  rw: maybe(wireId),
  ttl: seconds,
  tts: maybe(time),
});

const readings = Object.entries(messageKinds).flatMap(([mediaKind, { read }]) =>
  read ? [{ ...read, mediaKind: mediaKind as MediaKind }] : [],
);

/** The one reader of messages, whichever way they came. "unknown": of no kind that is taken here. */
export function readMessage(
  body: Json,
  chat: Reading["only"] = "pair",
): ReadMessage | "unknown" | "malformed" {
  const first = readings.find(({ key, only = chat }) => only === chat && Object.hasOwn(body, key));
  if (!first) return "unknown";
  for (const { key, mediaKind, notice, schema } of readings) {
    const content = key === first.key ? v.safeParse(schema, body) : undefined;
    if (!content?.success) continue;
    const { mid, reply, rw, tts, ...timer } = v.parse(common, body);
    const { poster, ttl, ...fields } = {
      mediaKind,
      wireId: mid,
      replyToText: reply,
      replyToWire: reply === undefined ? undefined : rw,
      perms: permsFromWire(body),
      ...timer,
      ...content.output,
    };
    const goesByChat = ttl === 0 && withChatTimer.has(mediaKind);
    const timerSetAt = tts ?? (goesByChat ? unsaid : undefined);
    return { fields: { ...fields, timerSetAt }, ttl, poster, notice };
  }
  return "malformed";
}
