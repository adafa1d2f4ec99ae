import { asObject } from "#core/json.ts";

/** A post that may have arrived, though nobody said so. */
export interface EarlierTry {
  readonly id: string;
  readonly at: number;
}

export function readEarlierTry(json: unknown): EarlierTry | undefined {
  const { at, id } = asObject(json) ?? {};
  return typeof id === "string" && typeof at === "number" ? { id, at } : undefined;
}
