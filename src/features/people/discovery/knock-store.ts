import * as v from "valibot";
import { day } from "#core/durations.ts";
import { asObject } from "#core/json.ts";
/** A hello that is older isn't judged any more. */
export const knockLasts = 14 * day;

const sent = v.object({
  bh: v.string(),
  salt: v.string(),
  commit: v.string(),
  name: v.string(),
  at: v.number(),
});
const held = v.object({ w: v.string(), at: v.number() });

export interface KnockStore {
  /** Hellos that the user has said. They name no account, but can tell whether one is that of the person greeted. */
  out: v.InferOutput<typeof sent>[];
  /** Hellos that came and wait for their verdict. */
  held: v.InferOutput<typeof held>[];
  /** Digests of those that came, against repeats. */
  seen: string[];
}

/** What is stored, without what is too old or too much by now. */
export function knockStoreOf(json: unknown, now: number): KnockStore {
  const entries = <Entry>(name: string, schema: v.GenericSchema<Entry>): Entry[] => {
    const list = asObject(json)?.[name];
    return Array.isArray(list) ? list.filter((entry) => v.is(schema, entry)) : [];
  };
  return {
    out: entries("out", sent)
      .filter(({ at }) => now - at < 28 * day)
      .slice(-200),
    held: entries("held", held)
      .filter(({ at }) => now - at < knockLasts)
      .slice(-50),
    seen: entries("seen", v.string()).slice(-200),
  };
}

/** The week of ISO 8601 in UTC, as "2026-W53". It belongs to the year of its Thursday. */
export function weekOf(time: number): string {
  const days = Math.floor(time / day);
  // The first of January 1970 was a Thursday.
  const thursday = new Date((days - ((days + 3) % 7) + 3) * day);
  const year = thursday.getUTCFullYear();
  const week = Math.floor((thursday.getTime() - Date.UTC(year, 0, 1)) / (7 * day)) + 1;
  return `${year}-W${String(week).padStart(2, "0")}`;
}
