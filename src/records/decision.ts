import { asInteger, asObject } from "#core/json.ts";
import type { Json } from "#platform/platform.ts";

/** What the user decides once for all of their devices. `features/devices/book/decisions.ts` has a row for each. */
export type DecisionKind =
  | "answered"
  | "asked"
  | "audience"
  | "block"
  | "codes"
  | "handle"
  | "numbers"
  | "originals"
  | "picture"
  | "pieces"
  | "planned"
  | "presence"
  | "protect"
  | "status"
  | "timer"
  | "tune"
  | "unfollowed"
  | "voiceBlock"
  | "work";

/** Of which decision something is part that an account keeps. "here": it holds on this device alone, as does every secret. */
export type Decided = DecisionKind | "here";

/** What holds since the user has decided it last, on whichever device. */
export interface Decision {
  /** Null once it was taken back, which is a decision too. */
  readonly value: Json;
  /** By the relay's clock. 0 for what is older than the book. */
  readonly at: number;
  /** By the clock here, until the other devices are told. Then `at` is only the earliest that it can be. */
  readonly madeAt?: number | undefined;
  /** It is entered, and may not hold on this device yet. */
  readonly isDue?: true | undefined;
}

export function decisionFromJson(json: unknown): Decision | undefined {
  const { value = null, at, madeAt, isDue } = asObject(json) ?? {};
  const time = asInteger(at);
  if (time === undefined) return undefined;
  return { value: value as Json, at: time, madeAt: asInteger(madeAt), isDue: isDue === true || undefined };
}
