import { asInteger, asText } from "#core/json.ts";
import type { Json } from "../message.ts";

/** A reminder that the user has set on a message, or on a chat. It never leaves the device. */
export interface Ping {
  id: string;
  name: string;
  /** What to do. */
  action: string;
  at: number;
  createdAt: number;
  conversationId: string;
  messageId?: string | undefined;
  wireId?: string | undefined;
  /** What the message said then, in one line. */
  preview?: string | undefined;
  done: boolean;
}

/** The form in which it is kept. */
export function pingToJson(ping: Ping): Json {
  return {
    id: ping.id,
    n: ping.name,
    a: ping.action,
    at: ping.at,
    c: ping.createdAt,
    cid: ping.conversationId,
    mid: ping.messageId,
    wid: ping.wireId,
    p: ping.preview,
    d: ping.done || undefined,
  };
}

/** Nothing for whatever isn't that form. */
export function pingFromJson({ id, n, a, at, c, cid, mid, wid, p, d }: Json): Ping | undefined {
  const due = asInteger(at);
  if (typeof id !== "string" || typeof cid !== "string" || due === undefined) return undefined;
  return {
    id,
    name: String(n ?? ""),
    action: String(a ?? ""),
    at: due,
    createdAt: asInteger(c) ?? due,
    conversationId: cid,
    messageId: asText(mid),
    wireId: asText(wid),
    preview: asText(p),
    done: d === true,
  };
}
