import { JsonObject } from "#core/json-object.ts";

/** A try to get more time in a community. */
export interface Renewal {
  /** The end on which it built. */
  readonly until: number;
  /** When it was made. */
  readonly at: number;
}

/** Fails for whatever isn't one. */
export function renewalOf(stored: unknown): Renewal {
  const json = new JsonObject(stored);
  return { until: json.integer("until"), at: json.integer("at") };
}
