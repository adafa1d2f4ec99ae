import type { Form } from "./stored-value.ts";

/**
 * What the quiet session, which is shown to somebody who forces the user to unlock, reads of a stored value:
 *
 * - "nothing": it reads as never stored. For keys and tokens, and for whatever tells of other people or of the past.
 * - "same": all of it. For the look, the settings and the user's own name.
 * - "chosen": only the entries of its own chats, in a set or map by the ids of chats or accounts.
 * - "shared": all of it, and its changes are kept, while all others stay in memory. Only for the state of the lock.
 */
export type QuietView = "nothing" | "same" | "chosen" | "shared";

type ById = ReadonlySet<string> | ReadonlyMap<string, unknown>;

/** Entries can only be picked from a set or a map. */
export type QuietViewOf<Value> = [Value] extends [ById] ? QuietView : Exclude<QuietView, "chosen">;

/** The text of a stored set or map, without the entries of all others. */
export function onlyChosen(
  text: string,
  form: Form<unknown, never>,
  chosen: ReadonlySet<string>,
): string | undefined {
  const all = form.decode(text) as ById;
  const entries = [...all.entries()].filter(([id]) => chosen.has(id));
  const some = all instanceof Map ? new Map(entries) : new Set(entries.map(([id]) => id));
  return form.encode(some as never);
}
