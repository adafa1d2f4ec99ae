import { asInteger, readTime } from "#core/json.ts";

/** A time as relays tell it: a number, or a text. */
export function relayAtMs(value: unknown): number | undefined {
  return asInteger(value) ?? readTime(value);
}
