import { asInteger, asObject, asTexts } from "#core/json.ts";

/** A Vazad of the user's that is under way. */
export interface StoryPosting {
  /** The accounts that have still to get it. */
  readonly left: readonly string[];
  /** How many have it. */
  readonly to: number;
}

export function readStoryPosting(json: unknown): StoryPosting | undefined {
  const { left, to } = asObject(json) ?? {};
  return Array.isArray(left) ? { left: asTexts(left), to: asInteger(to) ?? 0 } : undefined;
}
