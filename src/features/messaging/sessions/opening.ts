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

export function readOpening(row: string): Opening {
  const [envelope, until, chat, wire] = JSON.parse(row);
  return { envelope, until: until ?? noLimit, about: wire === null ? undefined : { chat, wire } };
}
