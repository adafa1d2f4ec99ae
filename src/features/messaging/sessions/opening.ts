import { asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { noLimit, type Terms } from "#net/channel/relay-item.ts";

/** A message that is in an envelope, by its chat and wire id. */
export interface About {
  readonly chat: string;
  readonly wire: string;
}

/**
 * The envelope with which a session was begun. Nobody can read the session without it, so it outlives its try, and goes ahead of
 * whatever is said next.
 */
export interface Opening extends Terms {
  readonly envelope: string;
  readonly about?: About | undefined;
}

/** Whether its sender still wants it said is known to this run alone. */
export function writeOpening({ envelope, until, about }: Opening): string {
  return JSON.stringify([envelope, Number.isFinite(until) ? until : null, about?.chat, about?.wire]);
}

/** Earlier versions kept the envelope alone, which is an object. */
export function readOpening(row: string): Opening {
  const parts = orNone(() => JSON.parse(row) as unknown);
  const [envelope, until, chat, wire] = Array.isArray(parts) ? parts.map(partOf) : [];
  if (typeof envelope !== "string") return { envelope: row, until: noLimit };
  const about = typeof chat === "string" && typeof wire === "string" ? { chat, wire } : undefined;
  return { envelope, until: typeof until === "number" ? until : noLimit, about };
}

function partOf(part: unknown): string | number | undefined {
  return typeof part === "number" ? part : asText(part);
}
