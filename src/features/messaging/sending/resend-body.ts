import { asText, readJsonObject } from "#core/json.ts";
import type { Json, MediaKind, Message } from "#records/message.ts";
import { msgWire, textBody, ttlWire } from "./wire-body.ts";

/** Makes of a stored message what is sent beside its id and its times; nothing when it can't be sent again. */
type Content = (message: Message, now: number) => Json | undefined;

/** What isn't here goes only once. */
const contents: Partial<Record<MediaKind, Content>> = {
  location: ({ text }, now) => {
    const [lat, lon, mark, until] = text.split(",").map((part) => part.trim());
    if (!lat || !lon || !Number.isFinite(+lat) || !Number.isFinite(+lon)) return undefined;
    // Without its end, what was shared live would never move again.
    const live = mark === "live" && Number(until) > now ? Number(until) : undefined;
    return { loc: { lat: +lat, lon: +lon, live } };
  },
  pay: ({ text }) => {
    const request = readJsonObject(text);
    return request && { pay: { vpa: request.vpa, am: request.am, note: request.note } };
  },
  contact: ({ text }) => {
    const { acc, label } = readJsonObject(text) ?? {};
    return asText(acc) ? { cshare: { acc, label: asText(label) ?? "" } } : undefined;
  },
};

export function resendBody(message: Message, sender: Json, now: number): Json | undefined {
  const ttl = ttlLeft(message, now);
  if (message.mediaKind === "none") return textBody(message, sender, ttl);
  const content = contents[message.mediaKind]?.(message, now);
  return content && { mid: message.wireId, ...sender, ...ttlWire(ttl), ...msgWire(message), ...content };
}

/** Seconds. What is over already, and not yet gone, keeps its shortest time and not for ever. */
export function ttlLeft({ expiresAt }: Message, now: number): number {
  return expiresAt === 0 ? 0 : Math.max(1, Math.ceil((expiresAt - now) / 1000));
}
