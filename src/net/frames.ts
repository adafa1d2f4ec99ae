import type { Fields, Json } from "../platform/platform.ts";

/** A join has a reference of its own, so that no other reply passes for its answer. */
export const joinRef = "1";

export type SentFrame = [joinRef: string | null, ref: string, topic: string, event: string, payload: object];

/** What comes back has the same form; only the event must be there. */
export interface Frame {
  ref: Json | undefined;
  topic: Json | undefined;
  event: string;
  payload: Json | undefined;
}

/** How the relay answered a frame. */
export interface Reply {
  ok: boolean;
  response: Fields;
  /** Why it refused. */
  reason: string;
}

export function readFrame(data: string | Uint8Array): Frame {
  const frame = typeof data === "string" ? readJson(data) : undefined;
  if (!Array.isArray(frame)) throw new TypeError("not a frame");
  const [, ref, topic, event, payload] = frame;
  if (typeof event !== "string") throw new TypeError("a frame without an event");
  return { ref, topic, event, payload };
}

export function readReply(payload: Json | undefined): Reply {
  const { status, response } = fieldsOf(payload);
  const { reason = payload } = fieldsOf(response);
  return {
    ok: status === "ok",
    response: fieldsOf(response),
    reason: typeof reason === "string" ? reason : JSON.stringify(reason),
  };
}

export function isObject(value: Json | undefined): value is { [key: string]: Json } {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** None for whatever isn't an object. */
export function fieldsOf(value: Json | undefined): Fields {
  return isObject(value) ? value : {};
}

/** A whole number above zero, as limits are. */
export function positive(value: Json | undefined): number | undefined {
  return typeof value === "number" && value >= 1 ? Math.trunc(value) : undefined;
}

/** The parser's own error would quote what it read. */
function readJson(text: string): Json | undefined {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
