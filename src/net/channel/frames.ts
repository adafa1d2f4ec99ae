import { asObject } from "#core/json.ts";

/** A join has a reference of its own, so that no other reply passes for its answer. */
export const joinRef = "1";

export type SentFrame = [joinRef: string | null, ref: string, topic: string, event: string, payload: object];

/** What comes back has the same form; only the event must be there. */
export interface Frame {
  ref: unknown;
  topic: unknown;
  event: string;
  payload: unknown;
}

/** How the relay answered a frame. */
export interface FrameReply {
  ok: boolean;
  response: Record<string, unknown>;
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

export function readReply(payload: unknown): FrameReply {
  const { status, response } = asObject(payload) ?? {};
  const { reason = payload } = asObject(response) ?? {};
  return {
    ok: status === "ok",
    response: asObject(response) ?? {},
    reason: typeof reason === "string" ? reason : JSON.stringify(reason),
  };
}

/** A whole number above zero, as limits are. */
export function positive(value: unknown): number | undefined {
  return typeof value === "number" && value >= 1 ? Math.trunc(value) : undefined;
}

/** Hides the parser's own error, which would quote the frame into the log. */
function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
